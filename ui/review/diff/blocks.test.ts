import { expect, test } from 'vitest'
import { playInside } from '../../../test/support/page/inside-page.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const PATH = 'src/services/OrderService.ts'

/**
 * A file with 2,000 lines in one hunk, of which lines 5 and 1400 are new. `above` is the number of new lines before
 * them.
 */
function longChange(above = 0) {
  const text = (at: number) => (at < 0 ? `new on top ${at}` : `line ${at + 1}`)
  const lines = Array.from({ length: 2000 + above }, (_, at) => {
    return `${[4, 1399].includes(at - above) || at < above ? '+' : ' '}${text(at - above)}`
  })
  const { files, ...rest } = sampleChange()
  const hunks = [hunk(1, 1, lines.join('\n'))]
  return {
    ...rest,
    files: files.map((file) => (file.path === PATH ? { ...file, hunks } : file)),
    head: 'a',
    version: 1 + above,
  }
}

/** Opens the file in a page with a stopped clock, so that only rows that are drawn immediately exist. */
async function openLongFile() {
  const comment = {
    id: 'c',
    text: 'Why?',
    target: { file: PATH, line: 1900 },
    status: 'open',
    createdAt: '2026-01-05T10:00:00Z',
  }
  const played = await playInside([workItem('a')], {
    answers: { '/api/analysis': longChange(), '/api/comments': [comment] },
    clock: true,
  })
  const { page } = played
  const pane = page.locator('#pane')
  const open = async () => {
    await page.locator('#ftree').getByText('orderRepository.ts').click()
    await page.locator('#ftree').getByText('OrderService.ts').click()
    expect(await pane.locator('.ln').count()).toBeLessThan(1000)
  }
  await page.locator('#ftree').getByText('OrderService.ts').waitFor()
  await page.clock.pauseAt('2026-01-05T12:00:00Z')
  await open()
  return { ...played, pane, open }
}

test('draws the rest of a long diff when it is needed', async () => {
  const { page, pane, open } = await openLongFile()
  const height = () => pane.evaluate((el) => el.scrollHeight)
  const before = await height()
  expect(await pane.locator('.tcard').count()).toBe(1)

  await pane.locator('.diff').focus()
  await page.keyboard.press('Alt+ArrowDown')
  expect(await pane.locator('.cur').textContent()).toContain('line 1400')
  await page.keyboard.press('j')
  expect(await pane.locator('.cur').textContent()).toContain('line 1401')

  await open()
  await pane.evaluate((el) => el.scrollTo(0, el.scrollHeight))
  await pane.locator('.ln', { hasText: 'line 2000' }).waitFor()

  await open()
  await page.evaluate(`inside.selectLines('${PATH}', 340, 460)`)
  expect(await pane.locator('.lsel').count()).toBe(121)

  await open()
  await page.keyboard.press('ControlOrMeta+f')
  await page.keyboard.type('line 17')
  await page.clock.runFor(200)
  expect(await page.locator('#findCount').textContent()).toBe('1/111')
  await page.keyboard.press('Escape')

  await open()
  await page.evaluate(`dispatchEvent(new Event('beforeprint'))`)
  expect(await pane.locator('.ln').count()).toBe(2000)

  await open()
  await page.clock.runFor(5000)
  expect(await pane.locator('.ln').count()).toBe(2000)
  expect(await height()).toBe(before)
})

test('keeps the scroll position while a long diff is drawn and edited', async () => {
  const { page, pane, answers, tell } = await openLongFile()
  await pane.evaluate((el) => el.scrollTo(0, 20_000))
  const line = pane.locator('.ln', { hasText: 'line 1010' })
  const top = async () => (await line.boundingBox())!.y
  const before = await top()
  answers['/api/analysis'] = longChange(3)
  await tell('analysis', { session: 'a', version: 4, reason: 'edited' })
  await expect.poll(() => line.getAttribute('data-line')).toBe('1013')
  expect(await top()).toBe(before)
  await page.clock.runFor(5000)
  expect(await top()).toBe(before)
  expect(await pane.locator('.ln').count()).toBe(2003)
})
