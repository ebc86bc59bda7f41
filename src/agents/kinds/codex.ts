import { homedir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { attempt } from '../../../common/attempt.ts'
import { asObject, asText } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { readEnd, readPart } from '../../base/files/file-part.ts'
import { codexLines } from './codex-lines.ts'
import type { CommandLine, WakeableAgentAdapter } from './contract.ts'
import { stepHooks } from './step-hooks.ts'

const HEAD = 4096
const TAIL = 2 ** 20
const MAX_FOLDERS = 6
const PATCHED = /^\*\*\* (?:Add|Update|Delete) File: (.+)$/m

// Allows edits in the worktree without asking. Never bypass the agent's permission checks.
const MODE = ['-c', 'sandbox_mode="workspace-write"']

export function codexHome(): string {
  return process.env.CODEX_HOME || join(homedir(), '.codex')
}

const sessions = () => join(codexHome(), 'sessions')

export const codex: WakeableAgentAdapter = {
  program: 'codex',
  app: 'Codex.app',
  hooks: {
    ...stepHooks,
    file: () => join(codexHome(), 'hooks.json'),
    editedFile: ({ tool_name: tool, tool_input: input }) =>
      tool === 'apply_patch' ? (PATCHED.exec(asText(asObject(input).command))?.[1] ?? '') : undefined,
    // Codex requires an answer from every Stop hook.
    answer: (event, prompt) => stepHooks.answer(event, prompt) || (event === 'stop' ? '{}' : ''),
    isSingle: codexIsSingle,
    workdirs: codexWorkdirs,
  },
  browser: { file: () => join(codexHome(), 'config.toml'), written: 'toml' },
  resume({ sessionId, elsewhere }, prompt, worktree) {
    const roots = elsewhere ? ['-c', `sandbox_workspace_write.writable_roots=${JSON.stringify([worktree])}`] : []
    return ['exec', 'resume', ...MODE, ...roots, sessionId, prompt]
  },
  start: (prompt) => ['exec', ...MODE, prompt],
  sessionVariable: 'CODEX_THREAD_ID',
  showsRuns: true,
  heldByApp: /active writer/i,
  conversations: {
    folder: sessions,
    depth: 4,
    before: '',
    recent: (_worktree, days) => lastDays(days).map((day) => join(sessions(), day)),
    lines: codexLines,
  },
}

/**
 * Resumes a conversation in Codex's background service, which may have it open. The turn starts immediately, with the
 * settings made there.
 */
export function serviceCommand({ sessionId }: AgentSession, message: string): CommandLine {
  return { program: codex.program, args: ['exec', 'resume', '--remote', 'unix://', sessionId, message] }
}

/** Queues a message for Codex's background service. */
export function queueCommand({ sessionId }: AgentSession, message: string): CommandLine {
  return { program: codex.program, args: ['queue', '--thread', sessionId, '--message', message] }
}

/** Whether the conversation was started by `codex exec`, and the user hasn't continued it by hand. */
function codexIsSingle(transcript: string): boolean {
  const isByScript = attempt(() => /"source":"exec"/.test(readPart(transcript, 0, HEAD).toString())) ?? false
  return isByScript && !/"turn_trigger":"(?!exec")/.test(readEnd(transcript, TAIL).text)
}

/**
 * Returns the folders of the latest commands, latest first. Codex reports the project as its working folder, even if it
 * works in another worktree.
 */
export function codexWorkdirs(transcript: string): string[] {
  try {
    const addresses = [...readEnd(transcript, TAIL).text.matchAll(/"cwd":"(file:\/\/[^"]+)"/g)].map(
      ([, address = '']) => address,
    )
    return [...new Set(addresses.reverse())].slice(0, MAX_FOLDERS).map((address) => fileURLToPath(address))
  } catch {
    return []
  }
}

/** Returns the folders of today and the days before, as named by Codex. */
function lastDays(days: number): string[] {
  const now = new Date()
  return Array.from({ length: days + 1 }, (_, ago) => {
    const day = new Date(now.getFullYear(), now.getMonth(), now.getDate() - ago)
    return join(...[day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => `${part}`.padStart(2, '0')))
  })
}
