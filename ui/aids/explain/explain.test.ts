import { expect, test } from 'vitest'
import type { Explanation } from '../../../common/records/explanations.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { workItem } from '../../../test/support/page/work-item.ts'

const CARDS = 'src/services/GiftCardService.ts'
const CHECKS = ['Can a card be used twice?', 'Is the total ever negative?']

const explanation = (file: string | null, more: Partial<Explanation> = {}): Explanation => ({
  file,
  points: [{ text: 'Redeems a card', line: 5 }],
  connects: [
    { text: 'The handler calls it', files: ['src/handlers/redeemGiftCard.ts', 'src/services/OrderService.ts'] },
  ],
  check: CHECKS.map((text, at) => ({ text, line: 6 + at })),
  sources: [],
  leftOut: 1,
  model: 'some/model',
  at: 1,
  ...more,
})

const agents = [
  { key: 'claude:1', kind: 'claude', sessionId: '1', name: 'Claude Code', state: 'idle', lastSeen: 1 },
] as const

test('explains what is selected, and asks a model only on request', async () => {
  const ready = (url: URL) => {
    const file = url.searchParams.get('file')
    const isKnown = file === null || url.searchParams.has('go')
    return isKnown ? { state: 'ready', explanation: explanation(file) } : { state: 'none' }
  }
  const { page, asked, answers, tell } = await playEngine([workItem('a')], { answers: { '/api/explain': ready } })
  const explains = () => asked.filter((path) => path.startsWith('/api/explain'))
  const sheet = page.locator('#explainSheet')
  await page.locator('#story').hover()
  await page.getByText('Why? · whole change').click()
  await sheet.getByText('Why · this change').waitFor()
  await sheet.getByText("1 point left out: couldn't check it against the code.").waitFor()
  await page.locator('#ftree').getByText('GiftCardService.ts', { exact: true }).click()
  await sheet.getByText('Explain GiftCardService.ts').click()
  await sheet.getByText('What changed').waitFor()
  const file = `&file=${encodeURIComponent(CARDS)}`
  expect(explains()).toEqual(['/api/explain?s=a&go=1', `/api/explain?s=a${file}`, `/api/explain?s=a${file}&go=1`])

  // In full screen, the strip and its sheet are in the pane.
  await page.keyboard.press('Control+Backslash')
  await page.locator('aside #explainSheet').getByText('What changed').waitFor()
  await page.keyboard.press('Control+Backslash')

  // After an edit, the text stays until the engine reports that it is outdated.
  answers['/api/analysis'] = { ...sampleChange(), version: 2 }
  answers['/api/explain'] = { state: 'ready', explanation: explanation(CARDS, { stale: true }) }
  await tell('sessions', [workItem('a', { version: 2 })])
  await tell('analysis', { session: 'a', version: 2, reason: '1 file changed' })
  await sheet.getByText('earlier version').waitFor()
  expect(explains().length).toBe(4)

  await page.locator('#zoomFit').click({ force: true })
  await page.locator('.react-flow__node[data-id="sink:table:orders"]').dispatchEvent('click')
  await sheet.waitFor({ state: 'detached' })
})

test('asks the agent about a check only once, shows the state, and can undo it', async () => {
  const question = (text: string) => ({
    id: 'abc123',
    text,
    target: { label: 'This change' },
    status: 'open',
    createdAt: '2026-01-05T10:00:00.000Z',
    source: { kind: 'explain', file: null, checks: [text] },
  })
  const { page, asked, answers } = await playEngine([workItem('a', { agents: [...agents] })], {
    answers: { '/api/explain': { state: 'ready', explanation: explanation(null) } },
  })
  const posts: unknown[] = []
  let save = () => {}
  const saved = new Promise<void>((done) => (save = done))
  await page.route('**/api/comments?s=a', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    posts.push(route.request().postDataJSON())
    await saved
    answers['/api/comments'] = [question(CHECKS[0]!)]
    return route.fulfill({ json: question(CHECKS[0]!) })
  })
  const sheet = page.locator('#explainSheet')
  await page.locator('#story').hover()
  await page.getByText('Why? · whole change').click()
  await sheet.getByText('Ask Claude Code about all 2').waitFor()
  const ask = sheet.getByRole('button', { name: 'Ask Claude Code', exact: true }).first()
  await ask.click()
  await ask.click()
  save()
  await sheet.getByText('○ asked').waitFor()
  expect(posts).toEqual([
    { text: CHECKS[0], target: { label: 'This change' }, to: 'claude:1', source: question(CHECKS[0]!).source },
  ])
  answers['/api/comments/abc123'] = { ok: true }
  answers['/api/comments'] = []
  await page.getByRole('button', { name: 'Undo' }).click()
  await sheet.getByText('○ asked').waitFor({ state: 'detached' })
  expect(asked).toContain('DELETE /api/comments/abc123?s=a')

  await sheet
    .getByRole('button', { name: 'Ask Claude Code', exact: true })
    .last()
    .click({ modifiers: ['Shift'] })
  expect(await page.locator('#ctext').inputValue()).toBe(CHECKS[1])
  expect(posts.length).toBe(1)
})
