import { renameSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentKind, AgentSession } from '../../../common/records/agents.ts'
import { storeTranscript } from '../../../test/support/agents/agents.ts'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { latestConversation, noteTranscript, transcriptOf } from './transcripts.ts'

const id = (nth: number) => `0199a5c2-1111-7000-8000-00000000000${nth}`
const session = (kind: AgentKind, sessionId: string): AgentSession => {
  const key = `${kind}:${sessionId}`
  return { key, kind, sessionId, name: kind, state: 'idle', lastSeen: 0 }
}

beforeEach(() => {
  process.env.CODEX_HOME = scratchFolder()
  process.env.CLAUDE_CONFIG_DIR = scratchFolder()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
})
afterEach(() => {
  vi.useRealTimers()
})

test('finds a transcript by its name, and repeats a failed search only after a while', () => {
  const [one, two, late] = [session('codex', id(1)), session('claude', id(2)), session('codex', id(3))]
  const files = [
    storeTranscript('codex', id(1), { worktree: '/w' }),
    storeTranscript('claude', id(2), { worktree: '/w' }),
  ]
  vi.advanceTimersByTime(60_000)
  expect([one, two, late, session('cursor', id(1))].map((agent) => transcriptOf(agent))).toEqual([
    ...files,
    undefined,
    undefined,
  ])
  const file = storeTranscript('codex', id(3), { worktree: '/w' })
  expect(transcriptOf(late)).toBeUndefined()
  expect(transcriptOf(late, { fresh: true })).toBe(file)
  const moved = join(scratchFolder(), `${id(3)}.jsonl`)
  renameSync(file, moved)
  vi.advanceTimersByTime(60_000)
  expect(transcriptOf(late)).toBeUndefined()
  noteTranscript(late, join(scratchFolder(), 'other.jsonl'))
  noteTranscript(late, moved)
  expect(transcriptOf(late)).toBe(moved)
})

test('finds the latest conversation that names the worktree or a folder in it', () => {
  const worktree = '/work/a b.tree'
  expect(latestConversation(worktree)).toBeUndefined()
  expect(transcriptOf(session('codex', id(2)))).toBeUndefined()
  const claude = storeTranscript('claude', id(1), { worktree })
  const inside = { payload: { cwd: 'file:///work/a%20b.tree/src' } }
  const codex = storeTranscript('codex', id(2), { worktree: '/work', lines: [inside] })
  storeTranscript('codex', id(3), { worktree: '/work/a b.tree-2' })
  const at = (file: string, hoursAgo: number) => {
    const time = Date.now() / 1000 - hoursAgo * 3600
    utimesSync(file, time, time)
  }
  at(claude, 2)
  at(codex, 1)
  expect(latestConversation(worktree)).toMatchObject({ kind: 'codex', sessionId: id(2) })
  // The worktree may contain another one.
  expect(latestConversation(worktree, (folder) => folder === worktree)).toMatchObject({ kind: 'claude' })
  expect(transcriptOf(session('codex', id(2)))).toBe(codex)
  at(codex, 3)
  expect(latestConversation(worktree)).toMatchObject({ kind: 'claude', sessionId: id(1) })
  at(claude, 80)
  at(codex, 80)
  expect(latestConversation(worktree)).toBeUndefined()
})
