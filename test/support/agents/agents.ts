import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { PKG_ROOT } from '../../../src/base/state/home.ts'
import { scratchFolder } from '../scratch.ts'

/** A single action of a mock agent. After the last one, it exits with 0. */
export type Step =
  | { print: string }
  /** Waits for Ctrl+C, which at any other time makes the agent exit with 130. */
  | { interrupt: true }
  /** Appends lines to the transcript. */
  | { append: { file: string; lines: readonly object[] } }
  /** Runs `quillmap` like an agent or its hooks: `['resolve', id, '--note', '…']`, `['hook', 'claude']`. */
  | { quillmap: readonly string[]; input?: string }
  | { exit: number }

const ID = '01a2d357-1de5-70c3-a67d-4895ed5c5452'

/** The agents' exact errors when they can't resume a conversation. */
export const REFUSALS = {
  /** The conversation is open in a terminal or in the app. */
  codexIsOpen: [
    { print: `Error: thread/resume: thread/resume failed: thread ${ID} already has an active writer (code -32600)\n` },
    { exit: 1 },
  ],
  claudeHasNone: [{ print: `No conversation found with session ID: ${ID}\n` }, { exit: 1 }],
} satisfies Record<string, readonly Step[]>

export interface AgentCall {
  agent: 'claude' | 'codex'
  args: string[]
  cwd: string
  /** The value of `QUILLMAP_RESUME`. */
  resume?: string
  signals: string[]
}

export interface PlayedAgents {
  /**
   * Sets what the agent does when its command line starts with `when`, such as `codex exec resume`. The last match
   * wins.
   */
  plays(when: string, steps: readonly Step[]): void
  /** Returns every call, the oldest first. Includes `claude mcp` and `codex queue`. */
  calls(): AgentCall[]
  /** Sends Ctrl+C to the agent that was called last. */
  interrupt(): void
}

/** Puts mock `claude` and `codex` commands first on the `PATH` for the rest of the test file. */
export function playAgents(): PlayedAgents {
  const folder = scratchFolder()
  const scenes: { when: string; steps: readonly Step[] }[] = []
  const log = join(folder, 'calls.log')
  const script = fileURLToPath(new URL('./played-agent.mjs', import.meta.url))
  const given = [folder, join(PKG_ROOT, 'dist/bin/quillmap.js')].map((path) => JSON.stringify(path)).join(', ')
  for (const agent of ['claude', 'codex']) {
    const file = join(folder, agent)
    writeFileSync(
      file,
      `#!${process.execPath}\nimport(${JSON.stringify(script)}).then(({ play }) => play('${agent}', ${given}))\n`,
    )
    chmodSync(file, 0o755)
  }
  const noted = () => {
    const entries = existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : []
    return entries.map((entry) => JSON.parse(entry) as AgentCall & { pid: number; signal?: string })
  }
  const save = () => writeFileSync(join(folder, 'scenes.json'), JSON.stringify(scenes))
  save()
  process.env.PATH = folder + delimiter + process.env.PATH
  return {
    plays(when, steps) {
      scenes.push({ when, steps })
      save()
    },
    calls() {
      const entries = noted()
      return entries
        .filter(({ agent }) => agent)
        .map(({ pid, ...call }) => ({
          ...call,
          signals: entries.flatMap((other) => (other.pid === pid && other.signal ? [other.signal] : [])),
        }))
    },
    interrupt() {
      process.kill(noted().findLast(({ agent }) => agent)!.pid, 'SIGINT')
    },
  }
}

/** Stores a conversation where its agent would, and returns the transcript's path. */
export function storeTranscript(
  kind: 'claude' | 'codex',
  sessionId: string,
  { worktree, lines = [] }: { worktree: string; lines?: readonly object[] },
): string {
  const file = kind === 'claude' ? claudeFile(sessionId, worktree) : codexFile(sessionId)
  const first = kind === 'claude' ? [] : [{ type: 'session_meta', payload: { id: sessionId, cwd: worktree } }]
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, [...first, ...lines].map((line) => `${JSON.stringify(line)}\n`).join(''))
  return file
}

/** Sets the status of a conversation that is open in Claude Code. The test's own process counts as its program. */
export function openInClaude(
  sessionId: string,
  status: 'idle' | 'shell' | 'busy' | 'waiting',
  more: { waitingFor?: 'permission prompt' | 'dialog open'; entrypoint?: 'sdk-cli'; statusUpdatedAt?: number } = {},
): void {
  const folder = join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), 'sessions')
  mkdirSync(folder, { recursive: true })
  const said = { pid: process.pid, sessionId, kind: 'interactive', status, statusUpdatedAt: Date.now(), ...more }
  writeFileSync(join(folder, `${process.pid}.json`), JSON.stringify(said))
}

function claudeFile(sessionId: string, worktree: string): string {
  const root = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')
  return join(root, 'projects', worktree.replace(/[^A-Za-z0-9]/g, '-'), `${sessionId}.jsonl`)
}

function codexFile(sessionId: string): string {
  const root = process.env.CODEX_HOME || join(homedir(), '.codex')
  const now = new Date()
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'))
  return join(root, 'sessions', ...day, `rollout-${day.join('-')}-${sessionId}.jsonl`)
}
