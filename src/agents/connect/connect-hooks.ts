import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { AGENT_FACTS, AGENT_KINDS, perAgent } from '../../../common/agent-kinds.ts'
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

/** Our commands in the text of an agent's settings, without the arguments. See `selfCommand`. */
const HOOK_COMMAND = /"command":"([^"]*quillmap[^"]*) hook \w+/g
const FILE = /(?<![^ ])(?:'([^']+)'|(\/[\w./-]+))(?![^ ])/g

interface HookTarget {
  file: string
  hooks: HookEntries
  /** Other members that the file needs. */
  extra?: Settings
  /** A note for the user after connecting. */
  after?: string
}

/** Returns what connecting writes, and where. `self` is the command that runs Quillo. */
export function hookTarget(kind: AgentKind, self = selfCommand()): HookTarget {
  const { name, approval } = AGENT_FACTS[kind]
  const after =
    approval && `${name} asks you to trust new hooks once: run ${approval} in ${name} and approve the Quillo ones.`
  return { file: hookFile(kind), hooks: hookEntries(kind, self), extra: AGENTS[kind].hooks.extra, after }
}

/** Returns for each kind of agent whether its settings contain our hooks. */
export const hooksInstalled = (): Record<AgentKind, boolean> => filesHold(hookFile, (kind) => `hook ${kind}`)

/** Detects installed agents by their command, their settings or, on macOS, their app. */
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

/** Returns the lines that connecting would add to the agent's settings. */
export function previewHooks(kind: AgentKind): HookPreview {
  const { file } = hookTarget(kind)
  const text = readText(file)
  const settings = parseSettings(text)
  const plain = (line: string) => line.replace(/,$/, '')
  const known = new Set(text === null || !settings ? [] : settingsText(settings).split('\n').map(plain))
  const lines = connected(kind, settings ?? {}).split('\n')
  return { file, lines: lines.filter((line) => !known.has(plain(line))) }
}

/** Connects an agent. `after` is a note for the user. */
export function installHooks(kind: AgentKind): { file: string; after?: string } {
  const { file, after } = hookTarget(kind)
  const text = readText(file)
  const next = connected(kind, settingsIn(file, text))
  // Keep the first backup when connecting again.
  if (!hooksInstalled()[kind]) writeBackup(kind, { file, text })
  writeText(file, next)
  return { file, ...(after && { after }) }
}

/**
 * Updates the hooks of connected agents if the program that they run is gone, for example because Node.js was updated or
 * Quillo has moved. Returns the files.
 */
export function repairHooks(): string[] {
  const connected = AGENT_KINDS.filter((kind) => hooksInstalled()[kind])
  return connected
    .filter((kind) => runsMissing(kind) && previewHooks(kind).lines.length > 0)
    .map((kind) => installHooks(kind).file)
}

/** Whether our hooks in an agent's settings name a file that doesn't exist. */
function runsMissing(kind: AgentKind): boolean {
  const commands = JSON.stringify(parseSettings(readText(hookFile(kind)))?.hooks ?? {}).matchAll(HOOK_COMMAND)
  const files = [...commands].flatMap(([, command = '']) => [...command.matchAll(FILE)])
  return files.some(([, quoted, plain = quoted]) => !existsSync(plain!))
}

/** Removes our hooks. Restores the previous file if it hasn't been edited since. */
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

/** Returns the text of the settings with our hooks. */
function connected(kind: AgentKind, settings: Settings): string {
  const { hooks, extra } = hookTarget(kind)
  return settingsText(withHooks(settings, hooks, extra))
}

const hookFile = (kind: AgentKind) => AGENTS[kind].hooks.file()
