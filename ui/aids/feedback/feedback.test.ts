import { expect, test } from 'vitest'
import { openModules, playEngine } from '../../../test/support/page/page.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { contextLine, contextRows, counter } from './words.ts'

test('summarizes the context, and shows the length of long notes', () => {
  const context = {
    channel: 'beta',
    view: 'map',
    panel: 'code',
    selection: 'entry',
    changeFiles: 1234,
    openedFrom: 'tray',
  }
  expect(contextLine(context)).toBe('Quillo dev beta · map · code · 1,234 files')
  expect(contextRows(context, 'a@example.com')).toEqual([
    ['App', 'Quillo dev beta'],
    ['Where', 'Map · Code tab · an entry selected'],
    ['Change', '1,234 files'],
    ['Opened from', 'The menu bar'],
    ['From', 'a@example.com'],
    ['Not sent', 'Repo, branch, file names, code, comments, logs'],
  ])
  expect([counter(8999, false), counter(9000, false), counter(10_000, true)]).toEqual([
    '',
    '9,000 / 10,000',
    '10,000 / 10,000 · the rest was cut',
  ])
})

test('keeps a note until it is sent, and restores the focus', async () => {
  const sent: unknown[] = []
  let status = 503
  const { page } = await playEngine([workItem('a')], {
    answers: {
      '/api/account': { required: true, person: { email: 'a@example.com', firstName: 'A', lastName: 'B' } },
      '/api/account/feedback': (_: URL, report: unknown) => {
        sent.push(report)
        return new Response('{}', { status })
      },
    },
  })
  await page.locator('#sessions').focus()
  await page.keyboard.press('ControlOrMeta+Alt+f')
  const note = page.getByRole('textbox', { name: 'What did you notice?' })
  await note.fill('It jumps')
  await page.getByRole('radio', { name: 'Bug' }).click()
  await page.getByRole('button', { name: 'Send', exact: false }).last().click()
  await page.getByText("Couldn't send. Your note is kept.").waitFor()
  await page.keyboard.press('Escape')
  expect(await page.evaluate('document.activeElement.id')).toBe('sessions')

  await page.reload()
  status = 200
  await page.locator('#feedbackBtn').click()
  expect(await note.inputValue()).toBe('It jumps')
  await note.press('ControlOrMeta+Enter')
  await page.getByText('Feedback sent. Thank you.').waitFor()
  expect(sent[1]).toMatchObject({
    message: 'It jumps',
    kind: 'bug',
    screenshot: null,
    context: { openedFrom: 'button' },
  })
  await page.locator('#feedbackBtn').click()
  expect(await note.inputValue()).toBe('')
})

test('leaves no readable text in a covered screenshot', async () => {
  const [page, shots] = await openModules<typeof import('./cover.ts')>(
    ['aids/feedback/cover.ts'],
    `<body style="margin: 0; background: #fff"><p style="font: 20px monospace; color: #f00; margin: 10px">secret words</p>
    <input value="typed" style="color: #f00; font-size: 20px"><div style="overflow: hidden; height: 0">unseen</div>
    <div style="width: 50px; height: 50px; background: #00f"></div></body>`,
  )
  const picture = `data:image/png;base64,${(await page.screenshot()).toString('base64')}`
  const reds = await shots.evaluate(async ({ redactionBoxes, redactShot }, picture) => {
    const cover = redactionBoxes(null)
    const redsIn = async (data: string) => {
      const image = new Image()
      image.src = data
      await image.decode()
      const canvas = new OffscreenCanvas(image.width, image.height)
      const context = canvas.getContext('2d')!
      context.drawImage(image, 0, 0)
      const { data: pixels } = context.getImageData(0, 0, image.width, image.height)
      let reds = 0
      for (let at = 0; at < pixels.length; at += 4) if (pixels[at]! > pixels[at + 1]! + 60) reds++
      return reds
    }
    const { hidden, shown } = await redactShot(picture, [cover])
    return [cover.texts.length, (await redsIn(shown)) > 50, await redsIn(hidden)]
  }, picture)
  expect(reds).toEqual([2, true, 0])
})
