import { expect, test } from 'vitest'
import type { Story, StoryFile } from '../../../common/records/story.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'

const CARDS = 'src/services/GiftCardService.ts'
const ORDERS = 'src/services/OrderService.ts'

const line = (path: string, more: Partial<StoryFile>): StoryFile => {
  return { path, id: `file:${path}`, kind: 'code', affects: [], ...more }
}

const STORY: Story = {
  state: 'ready',
  model: 'some/model',
  summary: 'Customers can redeem a gift card',
  why: 'Cards sold in shops could not be used online',
  whySource: { kind: 'pr', quote: 'sold in shops' },
  files: [
    line(CARDS, { change: 'Redeems a card', why: 'Asked for in the pull request', source: { kind: 'pr', quote: 'x' } }),
    line(ORDERS, { change: 'Takes a credit off the total', role: 'Totals of orders' }),
    line('test/giftCards.test.ts', { kind: 'test', fixed: 'Tests updated' }),
  ],
}

const finding = {
  id: 'http',
  concern: 'HTTP calls',
  variant: 'fetch',
  verdict: 'violates',
  note: 'AGENTS.md says so',
  locations: [{ file: CARDS, line: 10, code: 'fetch(' }],
  baseline: [],
  title: 'fetch where AGENTS.md forbids it',
} as const

test('describes the selection, and why it was changed', async () => {
  const analysis = { ...sampleChange(), version: 1, patterns: [finding] }
  const { page } = await playEngine([workItem('a')], {
    answers: { '/api/analysis': analysis, '/api/story': STORY, '/api/why': { state: 'none' } },
  })
  const strip = page.locator('#story')
  const says = (...lines: string[]) => expect.poll(() => strip.innerText()).toMatch(new RegExp(lines.join('[^]*')))
  await says('Customers can redeem a gift card', 'Why', 'Cards sold in shops', 'PR description')
  await page.locator('#ftree').getByText('GiftCardService.ts', { exact: true }).click()
  await says('GiftCardService.ts', 'Redeems a card', '1 / 8', 'Asked for in the pull request')
  await page.getByLabel('Next file', { exact: true }).click()
  await says('OrderService.ts', 'Takes a credit', '2 / 8', 'Totals of orders · reaches', 'Ask why')
  const choose = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`).click()
  await page.locator('#zoomFit').click()
  await choose('op:Mutation.redeemGiftCard')
  await says(
    'redeemGiftCard',
    'New mutation · 4 files · writes 2 tables',
    'src/handlers/redeemGiftCard.ts|schema.graphql',
  )
  await choose('sink:table:giftcards')
  await says('gift_cards', 'New table · written by giftCardRepository.ts', 'Columns: code, balance')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.locator('#pane [data-issue]').first().click()
  await says('HTTP calls', 'fetch where AGENTS.md forbids it', '1 place')

  await page.keyboard.press('Shift+I')
  await page.reload()
  await page.getByLabel('Expand').waitFor()
  expect(await strip.innerText()).not.toContain('Cards sold')
})

test('counts down to the next summary, and writes it at once on request', async () => {
  const now = Date.parse('2026-01-05T10:00:00Z')
  const waiting = { until: now + 240_000, reason: 'quiet' } as const
  const { page, asked, answers, tell } = await playEngine([workItem('a'), workItem('b')], {
    clock: true,
    answers: {
      '/api/story': (url: URL) => (url.search.startsWith('?s=a') ? { ...STORY, summaryStale: true, waiting } : STORY),
    },
  })
  const strip = page.locator('#story')
  await strip.getByText('writes in ~4 min').waitFor()
  await page.clock.runFor(120_000)
  await strip.getByText('writes in ~2 min').waitFor()

  // Opening another change doesn't mark its texts as updated.
  await page.locator('#sessions').getByText('Change b').click()
  await strip.getByText('Customers can').waitFor()
  expect(await strip.getByText('updated').count()).toBe(0)
  await page.locator('#sessions').getByText('Change a').click()

  await strip.hover()
  await strip.getByText('Write now').click()
  await expect.poll(() => asked).toContain('/api/story?s=a&retry=1')
  await page.clock.pauseAt(now + 600_000)
  answers['/api/story'] = STORY
  await tell('story', { session: 'a' })
  await strip.getByText('updated').waitFor()
  await page.clock.runFor(5000)
  await strip.getByText('updated').waitFor({ state: 'detached' })
})

test('opens the only code file of a small change, but only once', async () => {
  const { page } = await playEngine([workItem('a')], {
    answers: { '/api/story': { ...STORY, summary: undefined, smallFiles: [CARDS] } },
  })
  const file = page.locator('#pane .diff[data-diff]')
  await file.waitFor()
  await page.keyboard.press('Escape')
  await file.waitFor({ state: 'detached' })
  // The strip still describes the file.
  await page.locator('#story').getByText('Redeems a card').waitFor()
  await page.reload()
  await page.locator('#story').getByText('Redeems a card').waitFor()
  expect(await file.count()).toBe(0)
})

test('shows facts without AI, and that it can be turned on', async () => {
  const { page, asked } = await playEngine([workItem('a')], {
    answers: { '/api/story': { state: 'off', disabled: true } },
  })
  const strip = page.locator('#story')
  await strip.getByText('8 files · 2 ops · writes 2 tables').waitFor()
  await strip.getByText('Quillo AI is off').waitFor()
  await page.locator('#ftree').getByText('orderRepository.ts', { exact: true }).click()
  await strip.getByText('Data access · +1 · reaches').waitFor()
  expect(asked.filter((path) => /why|explain/.test(path))).toEqual([])
})

test("doesn't show the reason for a file in the next change of the worktree", async () => {
  const changes = [workItem('a', { change: 'first' })]
  const { page, answers, tell } = await playEngine(changes, {
    answers: { '/api/story': STORY, '/api/why': { state: 'ready', answer: { text: 'So a credit counts' } } },
  })
  await page.locator('#ftree').getByText('OrderService.ts', { exact: true }).click()
  const strip = page.locator('#story')
  await expect.poll(() => strip.innerText()).toContain('So a credit counts')
  answers['/api/why'] = { state: 'none' }
  const next = [workItem('a', { change: 'second' })]
  answers['/api/sessions'] = listReply(next)
  await tell('sessions', next)
  await page.locator('#ftree').getByText('OrderService.ts', { exact: true }).click()
  await expect.poll(() => strip.innerText()).toContain('Ask why')

  let answerLate = (_: unknown) => {}
  answers['/api/why'] = () => new Promise((done) => (answerLate = done))
  await strip.getByText('Ask why').click()
  await expect.poll(() => strip.innerText()).not.toContain('Ask why')
  answers['/api/why'] = { state: 'none' }
  const third = [workItem('a', { change: 'third' })]
  answers['/api/sessions'] = listReply(third)
  await tell('sessions', third)
  answerLate({ state: 'ready', answer: { text: 'As the second change needs it' } })
  await page.locator('#ftree').getByText('OrderService.ts', { exact: true }).click()
  await expect.poll(() => strip.innerText()).toContain('Ask why')
})
