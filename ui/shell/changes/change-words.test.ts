import { expect, test } from 'vitest'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { AnalysisSummary } from '../../../common/records/analysis.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { changeStatus } from './change-words.ts'

const now = new Date(2030, 2, 4, 12).getTime()
const minute = 60_000

/** The members that the words are made of. */
function change(more: Partial<WorkItem>): WorkItem {
  const summary = { filesChanged: 7 } as AnalysisSummary
  return { repo: 'shop', path: '/code/shop', branch: 'main', pr: null, agents: [], summary, ...more } as WorkItem
}

const agent = (name: string, state: AgentSession['state'], lastSeen: number) =>
  ({ name, state, lastSeen }) as AgentSession

test.each<[text: string, from: Partial<WorkItem>]>([
  ['Codex is working', { agents: [agent('Cursor', 'idle', now), agent('Codex', 'working', now)], summary: null }],
  ['Analysis failed', { summary: null, analysisError: 'No space left' }],
  ['Analyzing · 2 of 4', { summary: null, progress: { step: 1, done: 1, total: 9 } }],
  ['Analyzing…', { summary: null }],
  ['Codex finished · 4 min ago', { agents: [agent('Cursor', 'idle', 1), agent('Codex', 'idle', now - 4 * minute)] }],
  ['No changes yet', { summary: { filesChanged: 0 } as AnalysisSummary }],
  ['Edited just now', { touchedAt: now, lastChange: 1 }],
  ['Edited 13 h ago', { touchedAt: now - 13 * 60 * minute }],
  ['Edited 2 days ago', { lastChange: now - 37 * 60 * minute }],
  ['7 files changed', {}],
])('a change stands at "%s"', (text, from) => {
  expect(changeStatus(change(from), now)).toEqual({ dot: text.endsWith('working') ? 'work' : 'idle', text })
})
