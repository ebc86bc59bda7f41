import { statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Comment } from '../../../common/records/comments.ts'
import { type AgentBridge, createAgentBridge } from '../../../src/agents/bridge.ts'
import { noteTranscript } from '../../../src/agents/transcripts/transcripts.ts'
import { commentFile, saveComments } from '../../../src/comments/comment-file.ts'
import { WorkTracker } from '../../../src/work/work-tracker.ts'
import type { BenchInput } from '../input/input.ts'
import type { Row } from '../input/row.ts'

// A single round is too short to measure.
const ROUNDS = 500

let bridge: Promise<AgentBridge> | undefined

/** The engine's timers do this every few seconds, even if there are no new comments. */
export const commentsAtRest: Row = {
  name: `${ROUNDS} checks of the comments in 40 worktrees, 120 in each`,
  against: 'looking at the time of each file',
  async measure(input) {
    bridge ??= withAgents(input)
    const { autoSend, importQuestions, importNarration } = await bridge
    for (let round = 0; round < ROUNDS; round++) {
      autoSend()
      importQuestions()
      importNarration()
    }
  },
  async unavoidable({ worktrees }) {
    const files = worktrees.map(commentFile)
    for (let round = 0; round < ROUNDS; round++) for (const path of files) statSync(path)
  },
}

/** Adds an idle agent to every worktree, with comments that it has claimed. */
async function withAgents({ busy, folder, worktrees }: BenchInput): Promise<AgentBridge> {
  const tracker = new WorkTracker({ repos: [busy], persist: false })
  await tracker.tick()
  for (const [n, path] of worktrees.entries()) {
    const { agent } = tracker.agentEvent({ kind: 'claude', sessionId: `agent-${n}`, cwd: path, event: 'stop' })!
    const transcript = join(folder, `agent-${n}.jsonl`)
    writeFileSync(transcript, '{}\n')
    noteTranscript(agent, transcript)
    saveComments(path, commentsOf(120, agent.key))
  }
  const host = { tracker, persist: false, usage: { capture: () => false }, send() {} }
  return createAgentBridge(host, { answersSince: '', stepEnded() {}, noteWorkDir() {} })
}

/** Returns comments of realistic length, each with an answer. */
export function commentsOf(length: number, to = 'claude:1'): Comment[] {
  return Array.from({ length }, (_, n) => ({
    id: n.toString(16).padStart(6, '0'),
    text: 'Why is this needed here? '.repeat(40),
    target: { file: 'src/a.ts', line: n + 1, code: 'const next = value + 1\n'.repeat(20) },
    status: n < 5 ? 'open' : 'resolved',
    createdAt: '2024-01-01T00:00:00.000Z',
    delivered: { to, name: 'Claude Code', at: '2024-01-01T00:00:01.000Z', via: 'end of step' },
    turns: [{ by: 'agent', text: 'It keeps the order. '.repeat(30), at: '2024-01-01T00:00:02.000Z', kind: 'reply' }],
  }))
}
