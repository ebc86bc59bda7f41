import { expect, test } from 'vitest'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { PrInfo, WorkItem } from '../../../common/records/work.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { changeStatus } from './status.ts'

const now = new Date(2030, 2, 4, 12).getTime()
const minute = 60_000
const day = 24 * 60 * minute

const agent = (name: string, state: AgentSession['state'], lastSeen = now) =>
  ({ name, state, lastSeen }) as AgentSession
const codex = agent('Codex', 'working')
const pr = (state: string, draft = false) => ({ state, draft }) as PrInfo
const noFiles = { ...workItem('a').summary!, filesChanged: 0 }
const review = { input: '#7', label: 'PR #7' }

/** "asked": the user was asked for a review. "saved": the page is exported. */
test.each<[status: string, from: Partial<WorkItem>, when?: 'asked' | 'saved']>([
  ['need: Waiting for you · 1 question', { openAsks: 1, newAnswers: 2, agents: [codex] }],
  ['work: Codex is working', { newAnswers: 2, agents: [agent('Cursor', 'idle'), codex], summary: null }],
  ['need: Waiting for you · 1 reply', { newAnswers: 1, summary: null }],
  ['need: Waiting for you · 2 replies', { newAnswers: 2 }],
  ['bad: Analysis failed', { summary: null, analysisError: 'No space left' }],
  ['load: Analyzing · 2 of 4', { summary: null, progress: { step: 1, done: 1, total: 9 } }],
  ['load: Analyzing…', { summary: null }],
  ['done: Merged yesterday', { pr: pr('MERGED'), lastChange: now - day }, 'asked'],
  ['done: Merged', { pr: pr('MERGED') }],
  ['done: Closed', { pr: pr('CLOSED'), lastChange: now }, 'saved'],
  ['need: Waiting for you · review', { review }, 'asked'],
  ['idle: Reviewed · PR #7', { review }],
  [
    'idle: Codex finished · 4 min ago',
    { agents: [agent('Cursor', 'idle', 1), agent('Codex', 'idle', now - 4 * minute)] },
  ],
  ['idle: Codex finished', { agents: [agent('Codex', 'idle')] }, 'saved'],
  ['idle: No changes yet', { summary: noFiles }],
  ['idle: Draft', { summary: noFiles, pr: pr('OPEN', true) }],
  ['idle: Edited just now', { touchedAt: now, lastChange: 1 }],
  ['idle: Edited 2 days ago', { lastChange: now - 37 * 60 * minute }],
  ['idle: 3 files changed', { summary: { ...noFiles, filesChanged: 3 }, touchedAt: now }, 'saved'],
  ['need: Waiting for you · in the terminal', { newAnswers: 1, agents: [{ ...codex, asks: true }] }],
  ['need: Waiting for you · 1 question · 1 to fix', { risks: { must: 1, check: 2, fixing: true }, openAsks: 1 }],
  ['bad: Before you merge · Breaks', { risks: { must: 1, check: 2 }, newAnswers: 1 }],
  ['bad: Before you merge · Data loss', { risks: { must: 1, check: 0, mustKind: 'data', fixing: true } }],
  ['work: Codex is fixing · before you merge', { risks: { must: 1, check: 0, fixing: true }, agents: [codex] }],
  ['idle: Draft · 2 to check', { risks: { must: 0, check: 2 }, pr: pr('OPEN', true) }],
  ['work: Codex is working', { risks: { must: 0, check: 2 }, agents: [codex] }],
])('%s', (status, from, when) => {
  const facts = { reviewAsked: when === 'asked', live: when !== 'saved', now }
  const { dot, text, extra = '' } = changeStatus(workItem('a', from), facts)
  expect(`${dot}: ${text}${extra}`).toBe(status)
})
