import { expect, test } from 'vitest'
import type { PatternFinding } from '../../../common/records/findings.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'

const CARDS = 'src/services/GiftCardService.ts'

const RULE: NonNullable<PatternFinding['rules']>[number] = {
  file: 'AGENTS.md',
  line: 5,
  section: 'HTTP',
  text: '- **Call external services** through `httpClient`, so that each call has a time-out and shows in the traces.',
  stance: 'forbids',
  concern: 'HTTP calls',
}

const FINDING: PatternFinding = {
  id: 'http',
  concern: 'HTTP calls',
  variant: 'fetch',
  verdict: 'violates',
  note: 'AGENTS.md:5 says so',
  rules: [RULE],
  locations: [
    { file: CARDS, line: 10, code: 'await fetch(' },
    { file: CARDS, line: 14, code: 'fetch' },
    { file: 'src/services/OrderService.ts', line: 14, code: 'fetch' },
  ],
  baseline: [{ label: 'httpClient', count: 1204, examples: [] }],
  title: 'fetch where AGENTS.md forbids it',
}

const analysis = { ...sampleChange(), version: 1, patterns: [FINDING] }

test('fixes or dismisses an issue from the card at its line', async () => {
  const agents = [
    {
      key: 'claude:1',
      kind: 'claude' as const,
      sessionId: '1',
      name: 'Claude Code',
      state: 'idle' as const,
      lastSeen: 1,
    },
  ]
  const { page, asked } = await playEngine([workItem('a', { agents })], {
    answers: { '/api/analysis': analysis, '/api/dismissed': { ok: true } },
  })
  const pane = page.locator('#pane')
  await pane.getByText('GiftCardService.ts').first().click()
  const bar = pane.locator('[data-under="10"] [data-bar]')
  await bar.click()
  const card = pane.locator('.icard')
  await card.getByText('Repo usually httpClient ×1,204').waitFor()
  expect(await card.locator('.also').innerText()).toBe('Also at :14 +1 in other file')
  await page.keyboard.press('Escape')
  await card.waitFor({ state: 'detached' })

  await bar.click()
  await card.getByRole('button', { name: 'Ask Claude Code to fix' }).click()
  const request =
    'fetch where AGENTS.md forbids it. Follow AGENTS.md:5: use httpClient instead of fetch. Places: GiftCardService.ts:10, :14, OrderService.ts:14.'
  expect(await pane.locator('[data-under="10"] #ctext').inputValue()).toBe(request)
  expect(await page.evaluate('document.activeElement.id')).toBe('ctext')

  await card.getByRole('button', { name: 'Dismiss' }).click()
  await expect.poll(() => pane.locator('[data-bar]').count()).toBe(0)
  expect(await page.locator('#stats [data-section="issues"]').count()).toBe(0)
  await page.getByRole('button', { name: 'Undo' }).click()
  await bar.waitFor()
  await expect.poll(() => asked.filter((address) => address === 'POST /api/dismissed')).toHaveLength(2)
})

test('copies the request without an agent, and restores dismissed issues from the overview', async () => {
  const { page } = await playEngine([workItem('a')], {
    answers: {
      '/api/sessions': listReply([workItem('a')], { dismissed: { a: ['HTTP calls\nAGENTS.md:5 says so'] } }),
      '/api/analysis': analysis,
      '/api/dismissed': { ok: true },
    },
  })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const pane = page.locator('#pane')
  await pane.getByRole('button', { name: '1 dismissed · Show' }).click()
  await pane.getByRole('button', { name: 'Restore' }).click()
  await pane.locator('[data-issue]').click()
  await pane.getByRole('button', { name: 'Copy fix prompt' }).click()
  await page.getByText('Copied').waitFor()
  expect(await page.evaluate('navigator.clipboard.readText()')).toContain('Follow AGENTS.md:5')
})
