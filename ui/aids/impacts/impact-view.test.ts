import { expect, test } from 'vitest'
import { playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const CALLER = 'src/handlers/placeOrder.ts'

test('explains why an unchanged file may break, and links to the cause', async () => {
  const lines = Array.from({ length: 30 }, (_, at) => (at === 13 ? '  return totalOf(order)' : `// line ${at + 1}`))
  const { page } = await playEngine([workItem('a')], { answers: { '/api/source': { lines } } })
  const pane = page.locator('#pane')
  await pane.getByRole('button', { name: 'Could break' }).click()
  await pane.getByText('Calls totalOf, which now takes different parameters').waitFor()
  await pane.getByText('Open the whole file').waitFor()
  expect(await pane.locator('.uses .no').allTextContents()).toEqual(['11', '12', '13', '14', '15', '16', '17'])
  expect(await pane.locator('.uses .nm').allTextContents()).toEqual(['totalOf'])
  await pane.getByRole('button', { name: 'OrderService.ts ›' }).click()
  await page.locator('[data-diff="src/services/OrderService.ts"]').waitFor()
})

test('shows an AI text about an unchanged file only in its own change', async () => {
  const analysis = { ...sampleChange(), version: 1 }
  for (const node of analysis.nodes) if (node.type === 'file' && node.impact) node.impact.kind = 'affected'
  let answerLate = (_: unknown) => {}
  const late = new Promise((done) => (answerLate = done))
  const { page } = await playEngine([workItem('a'), workItem('b')], {
    answers: {
      '/api/analysis': analysis,
      '/api/impacts': (url: URL) =>
        url.search === '?s=a' ? late : { state: 'ready', lines: { [CALLER]: 'Totals are never negative now' } },
    },
  })
  const open = async (change: string) => {
    await page.locator('#sessions').getByText(change).click()
    await page.locator(`.react-flow__node[data-id="file:${CALLER}"]`).click()
  }
  await open('Change b')
  await page.locator('#story').getByText('Not changed · totals are never negative now').waitFor()
  await open('Change a')
  await page.locator('#story').getByText('Not changed · calls totalOf, which now takes different parameters').waitFor()
  await open('Change b')
  answerLate({ state: 'ready', lines: { [CALLER]: 'Something else' } })
  await page.locator('#story').getByText('Not changed · totals are never negative now').waitFor()
})
