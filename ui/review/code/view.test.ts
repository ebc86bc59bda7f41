import { expect, test } from 'vitest'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { playInside } from '../../../test/support/page/inside-page.ts'
import { openSavedPage } from '../../../test/support/page/page.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'

const TEXT = Array.from({ length: 300 }, (_, at) => `-line ${at + 1}`).join('\n')

const FILES: Partial<AnalysisFile>[] = [
  { path: 'src/moved.ts', status: 'renamed' },
  { path: 'logo.png', added: 1 },
  { path: 'run.sh', executable: true },
  { path: 'huge.csv', added: 9, cut: true },
  { path: 'long.csv', added: 9, cut: true, hunks: [hunk(0, 1, '+1')] },
  { path: 'src/gone.ts', status: 'deleted', removed: 300, hunks: [hunk(1, 0, TEXT)] },
  { path: 'notes.txt', hunks: [hunk(1, 1, ` <b>&amp;\n-a${'\r'}\n+\tb\n c`), hunk(900, 900, ' x\n-d\n+e')] },
]

async function openFiles() {
  const change = sampleChange()
  const files = FILES.map((file) => ({
    ...change.files[0]!,
    status: 'modified' as const,
    added: 0,
    hunks: [],
    ...file,
  }))
  const page = await openSavedPage({ ...change, files: [...change.files, ...files], comments: [] })
  const open = async (name: string) => {
    await page.locator('#ftree').getByText(name).click()
    return page.locator('#pane')
  }
  return { page, open }
}

test('explains why a file has no diff, and shortens deleted files', async () => {
  const { page, open } = await openFiles()
  await (await open('moved.ts')).getByText('Renamed · no content changes').waitFor()
  await page.locator('#openComposer').click()
  await page.keyboard.type('Why there?')
  await page.keyboard.press('ControlOrMeta+Enter')
  await page.locator('.dtop .tcard').getByText('Why there?').waitFor()
  await (await open('logo.png')).getByText('Binary file · not shown').waitFor()
  await (await open('run.sh')).getByText('Now executable · no content changes').waitFor()
  await (await open('huge.csv')).getByText('Too large to show, or not readable').waitFor()
  await (await open('long.csv')).getByText('these are the first ones').waitFor()
  const pane = await open('gone.ts')
  expect(await pane.locator('.ln').count()).toBe(20)
  await pane.getByRole('button', { name: 'Show all 300 deleted lines' }).click()
  expect(await pane.locator('.ln').count()).toBe(300)
})

test('marks changed words in a diff, and moves its cursor with the keyboard', async () => {
  const { page, open } = await openFiles()
  const pane = await open('OrderService.ts')
  expect(await pane.locator('mark').allTextContents()).toEqual(['return', 'const sum ='])

  await open('notes.txt')
  const cursor = () => pane.locator('.cur').getAttribute('data-ck')
  expect(await pane.locator('.c').first().textContent()).toBe('<b>&amp;')
  expect(new Set(await pane.locator('.ln').evaluateAll((rows) => rows.map((row) => row.clientHeight)))).toEqual(
    new Set([20]),
  )
  await pane.locator('.diff').focus()
  const steps = ['', 'j', 'Alt+ArrowDown', 'j', 'j', 'k', 'Alt+ArrowUp', 'k', 'k']
  const seen: unknown[] = []
  for (const key of steps) {
    if (key) await page.keyboard.press(key)
    seen.push(await cursor())
  }
  expect(seen).toEqual(['o:2', 'l:2', 'o:901', 'l:901', 'l:901', 'o:901', 'o:2', 'l:1', 'l:1'])
  await pane.locator('.ln').last().locator('.c').click()
  expect(await cursor()).toBe('l:901')
})

test('shows a requested line even if it is unchanged since the user viewed the file', async () => {
  const path = 'src/services/OrderService.ts'
  const { page } = await playInside([workItem('a')], {
    answers: {
      '/api/sessions': listReply([workItem('a')], { viewed: { a: { [path]: 'before' } } }),
      '/api/since': { hunks: [hunk(15, 15, '+  return Math.max(0, sum - order.credit)')] },
    },
  })
  await page.locator('#ftree').getByText('OrderService.ts').click()
  const lines = page.locator('#pane .ln')
  await expect.poll(() => lines.count()).toBe(1)
  await page.evaluate(`inside.openFileAt('${path}', 13, { compose: false })`)
  await expect.poll(() => page.locator('.ln.cur').getAttribute('data-ck')).toBe('l:13')
  await page.getByRole('tab', { name: 'Since you viewed' }).click()
  await expect.poll(() => lines.count()).toBe(1)
})
