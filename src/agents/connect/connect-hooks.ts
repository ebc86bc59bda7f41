import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { AGENT_FACTS, perAgent } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { HookPreview } from '../../../common/records/setup.ts'
import { isInstalled } from '../../base/programs/search-path.ts'
import { AGENTS } from '../kinds/agents.ts'
import {
  filesHold,
  parseSettings,
  readBackup,
  readText,
  removeBackup,
  type Settings,
  settingsIn,
  settingsText,
  writeBackup,
  writeText,
} from './agent-settings.ts'
import { type HookEntries, hookEntries, withHooks, withoutHooks } from './hook-entries.ts'
import { selfCommand } from './launcher.ts'

interface HookTarget {
  /** The agent's settings file. */
  file: string
  hooks: HookEntries
  /** What the file must hold besides. */
  extra?: Settings
  /** A note for the person once it is connected. */
  after?: string
}

/** What connecting writes, and where; `self` is the command that runs our program. */
export function hookTarget(kind: AgentKind, self = selfCommand()): HookTarget {
  const { name, approval } = AGENT_FACTS[kind]
  const after =
    approval && `${name} asks you to trust new hooks once: run ${approval} in ${name} and approve the Quillo ones.`
  return { file: hookFile(kind), hooks: hookEntries(kind, self), extra: AGENTS[kind].hooks.extra, after }
}

/** Which agents have our hooks in their settings. */
export const hooksInstalled = (): Record<AgentKind, boolean> => filesHold(hookFile, (kind) => `hook ${kind}`)

/** Which agents are on this machine: a command, settings or, on macOS, an app of theirs. */
export function agentsPresent({
  platform = process.platform as string,
  apps = '/Applications',
} = {}): Record<AgentKind, boolean> {
  return perAgent((kind) => {
    const { program, app } = AGENTS[kind]
    const hasApp = platform === 'darwin' && existsSync(join(apps, app))
    return hasApp || existsSync(join(homedir(), AGENT_FACTS[kind].folder)) || isInstalled(program)
  })
}

/** What connecting would add to the agent's settings. */
export function previewHooks(kind: AgentKind): HookPreview {
  const { file } = hookTarget(kind)
  const text = readText(file)
  const settings = parseSettings(text)
  const plain = (line: string) => line.replace(/,$/, '')
  const known = new Set(text === null || !settings ? [] : settingsText(settings).split('\n').map(plain))
  const lines = connected(kind, settings ?? {}).split('\n')
  return { file, lines: lines.filter((line) => !known.has(plain(line))) }
}

/** Connects an agent. `after` is a note to show the person then. */
export function installHooks(kind: AgentKind): { file: string; after?: string } {
  const { file, after } = hookTarget(kind)
  const text = readText(file)
  const next = connected(kind, settingsIn(file, text))
  // Connecting again keeps what stood there before the first time.
  if (!hooksInstalled()[kind]) writeBackup(kind, { file, text })
  writeText(file, next)
  return { file, ...(after && { after }) }
}

/** Takes our hooks out of the agent's settings: as if they had never been there, if nobody changed the file since. */
export function uninstallHooks(kind: AgentKind): { file: string } {
  const file = hookFile(kind)
  const text = readText(file)
  if (text !== null) {
    const backup = readBackup(kind, file)
    const isAsLeft = backup && text === connected(kind, parseSettings(backup.text) ?? {})
    if (isAsLeft) writeText(file, backup.text)
    else if (hooksInstalled()[kind]) writeText(file, settingsText(withoutHooks(settingsIn(file, text))))
  }
  removeBackup(kind)
  return { file }
}

/** The settings' text once the agent is connected. */
function connected(kind: AgentKind, settings: Settings): string {
  const { hooks, extra } = hookTarget(kind)
  return settingsText(withHooks(settings, hooks, extra))
}

function hookFile(kind: AgentKind): string {
  return join(homedir(), AGENT_FACTS[kind].folder, AGENTS[kind].hooks.file)
}
