import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json-values.ts'
import { readEnd } from '../../base/files/file-part.ts'
import { cli } from '../../base/state/home.ts'
import { claudeLines } from './claude-lines.ts'
import type { OpenProgram, WakeableAgentAdapter } from './contract.ts'
import { stepHooks } from './step-hooks.ts'

export function claudeHome(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')
}

const TAIL = 2 ** 20
const MAX_FOLDERS = 6
const EDIT_TOOLS = ['Edit', 'MultiEdit', 'Write', 'NotebookEdit']
const CHANGED = new RegExp(
  `"name":"(?:${EDIT_TOOLS.join('|')})","input":\\{(?:"replace_all":\\w+,)?"(?:file|notebook)_path":"([^"]+)"`,
  'g',
)

/** How Claude Code names `claude -p`. */
const SINGLE = 'sdk-cli'

const projects = () => join(claudeHome(), 'projects')

// Allows edits in the worktree without asking. Never bypass the agent's permission checks.
const mode = (name = 'acceptEdits') => ['--permission-mode', name, '--allowedTools', `Bash(${cli()}:*)`]

/**
 * Whether Claude Code is idle, by the state it reports. "shell" means that only a background command is running, such
 * as a server.
 */
const IS_IDLE = new Map([
  ['idle', true],
  ['shell', true],
  ['busy', false],
  ['waiting', false],
])

function programIn({
  sessionId: id,
  entrypoint,
  status,
  statusUpdatedAt,
  waitingFor,
}: JsonObject): OpenProgram | undefined {
  const [sessionId, isIdle, at] = [asText(id), IS_IDLE.get(asText(status)), asNumber(statusUpdatedAt)]
  if (!sessionId || isIdle === undefined || !at) return undefined
  // It also waits while the user has one of its menus open.
  const asks = status === 'waiting' && waitingFor !== 'dialog open'
  return { sessionId, isSingle: entrypoint === SINGLE, isIdle, asks, at }
}

export const claude: WakeableAgentAdapter = {
  program: 'claude',
  app: 'Claude.app',
  hooks: {
    ...stepHooks,
    file: () => join(claudeHome(), 'settings.json'),
    editedFile({ tool_name: tool, tool_input: input }) {
      const { file_path: file, notebook_path: notebook } = asObject(input)
      return EDIT_TOOLS.includes(asText(tool)) ? asText(file ?? notebook) : undefined
    },
    isSingle: () => process.env.CLAUDE_CODE_ENTRYPOINT === SINGLE,
    changedIn: claudeChangedIn,
  },
  browser: {
    // Only in this folder if the user has chosen it.
    file: () => join(process.env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json'),
    written: 'by command',
  },
  resume({ sessionId, elsewhere }, prompt, worktree, isPlanning) {
    // Any other mode would tell the agent that it has left plan mode and may make edits.
    const allowed = mode(isPlanning ? 'plan' : undefined)
    return ['-p', prompt, '--resume', sessionId, ...allowed, ...(elsewhere ? ['--add-dir', worktree] : [])]
  },
  start: (prompt) => ['-p', prompt, ...mode()],
  conversations: {
    folder: projects,
    depth: 2,
    before: sep,
    // There is a folder for each working folder. If the names of two differ only in special characters, they share one.
    recent: (worktree) => [join(projects(), worktree.replace(/[^A-Za-z0-9]/g, '-'))],
    byWorktree: true,
    lines: claudeLines,
  },
  // Older versions don't write these files.
  programs: { folder: () => join(claudeHome(), 'sessions'), read: programIn },
}

/**
 * Returns the folders of recently changed files. Claude Code may work in another worktree without leaving its start
 * folder.
 */
export function claudeChangedIn(transcript: string): string[] {
  const text = attempt(() => readEnd(transcript, TAIL).text) ?? ''
  const folders = [...text.matchAll(CHANGED)].map(([, file = '']) => dirname(file))
  return [...new Set(folders.reverse())].slice(0, MAX_FOLDERS)
}
