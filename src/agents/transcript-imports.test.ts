import { appendFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AgentKind } from '../../common/records/agents.ts'
import { storeTranscript } from '../../test/support/agents/agents.ts'
import { scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { trackWork } from '../../test/support/tracked-work.ts'
import { readComments } from '../comments/comment-file.ts'
import { add, claim, update } from '../comments/comments.ts'
import { swapComments } from '../comments/past-comments.ts'
import { createTranscriptImports } from './transcript-imports.ts'
import { noteTranscript } from './transcripts/transcripts.ts'

const id = (nth: number) => `0199a5c2-1111-7000-8000-00000000000${nth}`
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()
const append = (file: string, ...lines: object[]) =>
  appendFileSync(file, lines.map((line) => `${JSON.stringify({ timestamp: ago(0), ...line })}\n`).join(''))

const asks = (callId: string, timestamp: string) => ({
  timestamp,
  type: 'assistant',
  message: {
    content: [{ type: 'tool_use', name: 'AskUserQuestion', id: callId, input: { questions: [{ question: callId }] } }],
  },
})
const answers = (callId: string, content: string) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: callId, content }] },
})
const types = (content: string, timestamp = ago(0)) => ({ timestamp, type: 'user', message: { content } })
const remarks = (text: string) => ({
  type: 'assistant',
  message: { stop_reason: 'tool_use', content: [{ type: 'text', text }] },
})

async function setUp(count = 1) {
  const paths = Array.from({ length: count }, () => scratchRepo({ 'a.txt': 'a\n' }))
  for (const path of paths) writeFiles(path, { 'a.txt': 'b\n' })
  const tracker = await trackWork(...paths)
  const send = vi.fn()
  const host = { tracker, persist: true, usage: { capture: vi.fn() }, send }
  const start = () => createTranscriptImports(host, { isResumable: ({ kind }) => kind !== 'cursor' })
  const [path = '', ...earlier] = paths
  const attach = (kind: AgentKind, sessionId: string) =>
    tracker.agentEvent({ kind, sessionId, cwd: path, earlier, event: 'edit' })!
  const moveTo = (cwd: string, sessionId: string) =>
    tracker.agentEvent({ kind: 'claude', sessionId, cwd, earlier: paths, event: 'edit' })
  return { ...start(), start, path, paths, attach, moveTo, send }
}

test('imports questions from a terminal, and settles them when they are answered there', async () => {
  const { path, attach, send, importQuestions } = await setUp()
  const { agent } = attach('claude', id(1))
  const file = storeTranscript('claude', id(1), {
    worktree: path,
    lines: [asks('toolu_old', ago(7 * 60)), asks('toolu_typed', ago(5)), types('Take A', ago(4))],
  })
  append(file, asks('toolu_done', ago(3)), answers('toolu_done', 'A'), asks('toolu_1', ago(2)))
  importQuestions()
  const open = { kind: 'ask', via: 'claude', callId: 'toolu_1', questions: [{ text: 'toolu_1', options: [] }] }
  expect(readComments(path)).toMatchObject([{ text: 'toolu_1', to: agent.key, source: open }])
  expect(send).toHaveBeenCalledTimes(1)

  append(file, answers('toolu_other', 'A'))
  importQuestions()
  expect(send).toHaveBeenCalledTimes(1)
  append(file, answers('toolu_1', 'B'), asks('toolu_2', ago(1)), types('No, C'))
  importQuestions()
  expect(readComments(path).map(({ source }) => source)).toMatchObject([
    { callId: 'toolu_1', answered: { text: 'B' } },
    { callId: 'toolu_2', answered: { text: 'No, C', typed: true } },
  ])
})

test('settles a question answered in the terminal even if its agent has moved to another worktree', async () => {
  const { paths, attach, moveTo, importQuestions } = await setUp(2)
  const { agent } = attach('claude', id(4))
  const first = storeTranscript('claude', id(4), { worktree: paths[0]!, lines: [asks('toolu_1', ago(1))] })
  noteTranscript(agent, first)
  importQuestions()
  moveTo(paths[1]!, id(4))
  // The transcript moves with it.
  const file = storeTranscript('claude', id(4), { worktree: paths[1]! })
  renameSync(first, file)
  noteTranscript(agent, file)
  append(file, answers('toolu_1', 'B'), asks('toolu_2', ago(0)))
  importQuestions()
  const source = (path: string) => readComments(path).map((comment) => comment.source)
  expect(paths.map(source)).toMatchObject([[{ callId: 'toolu_1', answered: { text: 'B' } }], [{ callId: 'toolu_2' }]])
})

test("adds an agent's remarks to the comments it has claimed, in all its worktrees", async () => {
  const { paths, attach, importNarration } = await setUp(2)
  const { agent } = attach('claude', id(2))
  const file = storeTranscript('claude', id(2), { worktree: paths[0]! })
  noteTranscript(agent, file)
  const [here, there] = paths.map((path) => add(path, { text: 'Fix it' }))
  append(file, types(`[${here!.id}]`), remarks('Not in hand'))
  importNarration()
  for (const path of paths) claim(path, agent, 'next message')
  append(file, types(`[${there!.id}]`), remarks('There'), types(`[${here!.id}]`), remarks('Here'))
  importNarration()
  const said = () => paths.map((path) => readComments(path)[0]?.progress?.map(({ text }) => text))
  expect(said()).toEqual([['Not in hand', 'Here'], ['There']])

  update(paths[0]!, here!.id, { status: 'resolved', by: 'agent' })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30_000 })
  onTestFinished(() => void vi.useRealTimers())
  append(file, remarks('Later'))
  importNarration()
  expect(said()[0]).toHaveLength(2)
})

test("after a restart, doesn't import questions and images again that belong to an earlier task", async () => {
  const { path, attach, start } = await setUp()
  const { agent, worktrees } = attach('claude', id(5))
  const image = join(scratchFolder(), 'a.png')
  writeFileSync(image, 'a')
  const says = { type: 'assistant', message: { content: [{ type: 'text', text: `Look: ![](${image})` }] } }
  const lines = [asks('toolu_1', ago(2)), { ...says, timestamp: ago(1) }]
  noteTranscript(agent, storeTranscript('claude', id(5), { worktree: path, lines }))
  const found: number[] = []
  for (let run = 0; run < 2; run++) {
    const { importQuestions, importShown } = start()
    importQuestions()
    await importShown(path, worktrees[0]!.worktreeId, agent)
    found.push(readComments(path).length)
    swapComments(worktrees[0]!.worktreeId, path, 'one', 'two')
  }
  expect(found).toEqual([2, 0])
})

test('imports an image that an agent shows once, with the text of its message', async () => {
  const { path, attach, send, importShown } = await setUp()
  const { agent, worktrees } = attach('codex', id(3))
  const folder = scratchFolder()
  writeFiles(folder, { 'a.png': 'a', 'same.png': 'a', 'b.png': 'b' })
  const shows = (name: string, timestamp = ago(0)) => ({
    timestamp,
    type: 'response_item',
    payload: { type: 'message', role: 'assistant', content: [{ text: `Look: ![](${join(folder, name)})` }] },
  })
  const file = storeTranscript('codex', id(3), { worktree: path, lines: [shows('b.png', ago(61)), shows('a.png')] })
  const look = () => importShown(path, worktrees[0]!.worktreeId, agent)
  await look()
  append(file, shows('same.png'))
  await look()
  expect(readComments(path)).toMatchObject([
    { text: 'Look:', source: { kind: 'share' }, turns: [{ name: 'Codex', images: [{ name: 'a.png' }] }] },
  ])
  expect(send).toHaveBeenCalledTimes(1)
})
