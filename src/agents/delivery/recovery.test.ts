import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { storeTranscript } from '../../../test/support/agents/agents.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { trackWork } from '../../../test/support/tracked-work.ts'
import { readComments } from '../../comments/comment-file.ts'
import { add, claim } from '../../comments/comments.ts'
import { createWorktreeRuns } from '../runs/worktree-runs.ts'
import { createAgentActivity } from './activity.ts'
import { createClaims } from './claims.ts'
import { createRecovery } from './recovery.ts'

const START = Date.now()
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: START })
  onTestFinished(() => void vi.useRealTimers())
})

let count = 0

/** Delivers a comment to an idle agent, before or after the engine starts. */
async function setUp({
  via = 'while working',
  isNewEngine = false,
  isBusy = false,
  to = 'claude' as 'claude' | 'new:claude' | 'newcomer:1',
} = {}) {
  const path = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(path, { 'a.txt': 'b\n' })
  const tracker = await trackWork(path)
  const host = { tracker, persist: true, usage: { capture: vi.fn() }, send: vi.fn() }
  const start = () => {
    const runs = { ...createWorktreeRuns(host), isBusy: () => isBusy }
    return createRecovery({ host, runs, claims: createClaims(host, runs), activity: createAgentActivity(host) })
  }
  const before = start()
  const sessionId = `0199a5c2-1111-7000-8000-00000000001${count++}`
  const { agent } = tracker.agentEvent({ kind: 'claude', sessionId, cwd: path, event: 'stop' })!
  vi.advanceTimersByTime(1000)
  const { id } = add(path, { text: 'Fix it' })
  claim(path, to === 'claude' ? agent : { key: to, name: 'Claude Code' }, via as 'sent now')
  vi.advanceTimersByTime(1000)
  const engine = isNewEngine ? start() : before
  const said = (...lines: object[]) =>
    storeTranscript('claude', sessionId, {
      worktree: path,
      lines: lines.map((line) => ({ timestamp: new Date().toISOString(), ...line })),
    })
  const waits = async () => {
    vi.advanceTimersByTime(5000)
    engine.recover([...tracker.changes.values()][0]!)
    await Promise.resolve()
    return !readComments(path)[0]?.delivered
  }
  return { id, tracker, agent, said, waits }
}

const told = (id: string) => ({
  type: 'attachment',
  attachment: { type: 'hook_additional_context', content: [`## [${id}]`] },
})
const works = { type: 'assistant', message: { stop_reason: 'tool_use', content: [] } }
const stopped = { type: 'user', message: { content: '[Request interrupted by user]' } }
const ends = { type: 'assistant', message: { stop_reason: 'end_turn', content: [] } }

test('releases comments that never reached the agent, or that it had claimed when its program ended', async () => {
  const never = await setUp()
  never.said(ends)
  expect(await never.waits()).toBe(true)

  const died = await setUp()
  died.said(works, told(died.id), works)
  expect(await died.waits()).toBe(true)
})

test('keeps a comment with the agent while it works, and if it ends its turn without an answer', async () => {
  const { id, tracker, agent, said, waits } = await setUp()
  said(works, told(id), works)
  tracker.agents.setWorking(agent.key)
  expect(await waits()).toBe(false)
  said(works, told(id), ends)
  tracker.agents.setIdle(agent.key)
  expect(await waits()).toBe(false)
})

test('leaves comments to their run, but releases those of a run that ended with the previous engine', async () => {
  const ours = await setUp({ via: 'sent automatically' })
  expect(await ours.waits()).toBe(false)
  const lost = await setUp({ via: 'sent automatically', isNewEngine: true })
  expect(await lost.waits()).toBe(true)
  const goesOn = await setUp({ via: 'sent automatically', isNewEngine: true, isBusy: true })
  expect(await goesOn.waits()).toBe(false)

  const begun = await setUp({ via: 'sent now', isNewEngine: true, to: 'new:claude' })
  begun.said(told(begun.id), works)
  expect(await begun.waits()).toBe(true)
})

test('releases the comment of a background run that was stopped, but not of a turn that the user has stopped', async () => {
  const run = await setUp({ via: 'sent automatically', isNewEngine: true })
  run.said(works, told(run.id), stopped)
  expect(await run.waits()).toBe(true)
  const turn = await setUp()
  turn.said(works, told(turn.id), stopped)
  expect(await turn.waits()).toBe(false)
})

test('keeps a comment with an agent that only a newer version knows', async () => {
  const { waits } = await setUp({ to: 'newcomer:1' })
  expect(await waits()).toBe(false)
})
