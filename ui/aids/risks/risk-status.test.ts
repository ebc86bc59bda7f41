import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import type { KeptRisks } from '../../core/risk-model.ts'
import { riskFixState, riskStatus } from './risk-status.ts'

const AT = Date.parse('2026-01-05T10:00:00Z')
const ready: KeptRisks = { state: 'ready', risks: { risks: [], model: '', at: AT }, marks: {} }
const codex = { name: 'Codex', working: false }

const rested = { ...codex, movedAt: AT + 60_000 }

test.each<[KeptRisks, typeof codex & { movedAt?: number }, number, string | undefined]>([
  [{ state: 'off' }, codex, 0, undefined],
  [{ state: 'working' }, codex, 3, 'Looking for risks in Codex’s last edit…'],
  [{ state: 'none' }, { name: 'Codex', working: true }, 0, 'Looks for risks when Codex stops'],
  [{ state: 'none' }, codex, 0, 'Looks for risks once the change is quiet'],
  [
    { ...ready, stale: true },
    { name: '', working: false },
    2,
    'From before the latest edit · looks again when the code is quiet',
  ],
  [
    { ...ready, stale: true },
    { ...codex, working: true },
    2,
    'From before Codex’s latest edit · looks again when it stops',
  ],
  // The agent stopped a while ago.
  [{ ...ready, stale: true }, rested, 2, 'From before Codex’s latest edit'],
  [{ state: 'none' }, rested, 0, 'Not looked for risks yet'],
  [ready, codex, 1, undefined],
  [ready, codex, 0, 'Nothing stood out in Codex’s last edit · 5 min ago'],
])('shows the state of the search for %j', (kept, agent, shown, text) => {
  expect(riskStatus(kept, agent, { files: 3, shown }, AT + 5 * 60_000)?.text).toBe(text)
})

test('follows a request to fix a risk until the next search', () => {
  const waiting = { createdAt: '2026-01-05T09:00:00.000Z', status: 'open' } as Comment
  const sent: Comment = {
    ...waiting,
    delivered: { to: 'codex:1', name: 'Codex', at: '2026-01-05T09:30:00.000Z', via: 'next message' },
  }
  const before: KeptRisks = { ...ready, stale: true }
  const busy = { name: 'Codex', working: true }
  expect(riskFixState(waiting, before, codex)?.text).toMatch(/^Waiting for Codex · /)
  expect(riskFixState(sent, before, codex)?.text).toMatch(/^Sent to Codex · /)
  expect(riskFixState(sent, before, busy)?.text).toMatch(/^Codex is fixing · sent /)
  expect(riskFixState({ ...sent, status: 'resolved' }, before, codex)).toBeUndefined()
  expect(riskFixState({ ...sent, status: 'resolved' }, ready, codex)?.text).toBe('Still there after Codex’s edit')
})
