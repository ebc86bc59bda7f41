import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { HookPreview } from '../../../common/records/setup.ts'
import { runProgram } from '../../base/programs/programs.ts'
import { isInstalled } from '../../base/programs/search-path.ts'
import { home } from '../../base/state/home.ts'
import { AGENTS } from '../kinds/agents.ts'
import {
  filesHold,
  readBackup,
  readText,
  removeBackup,
  type Settings,
  settingsIn,
  settingsText,
  tilde,
  writeBackup,
  writeText,
} from './agent-settings.ts'
import { quote } from './launcher.ts'
import { shareNpmSettings } from './npm-settings.ts'

// A fixed version, so that the user's machine gets a new one only with an update of Quillo.
const PLAYWRIGHT_MCP = '@playwright/mcp@0.0.83'
const NAME = 'quillmap-browser'
const TABLE = `[mcp_servers.${NAME}]`
const BELOW_TABLE = `[mcp_servers.${NAME}.`
const COMMAND_MS = 20_000

/** Returns for each kind of agent whether it has the browser tool. */
export const browserConnected = (): Record<AgentKind, boolean> => filesHold(fileOf, () => NAME)

/**
 * Returns what connecting the browser tool would add, and where. `port` is the debugging port of the agents' browser.
 */
export function previewBrowser(kind: AgentKind, port: number): HookPreview {
  const file = tilde(fileOf(kind))
  const { program, browser } = AGENTS[kind]
  if (browser.written === 'by command') {
    const words = addArguments(port).map((word) => (/\s/.test(word) ? quote(word) : word))
    return { file: `${file} (through \`${program} mcp add\`)`, lines: [`${program} ${words.join(' ')}`] }
  }
  const text = browser.written === 'toml' ? tomlTable(port).trimEnd() : settingsText({ [NAME]: server(port) })
  return { file, lines: text.split('\n') }
}

/** Adds the browser tool to an agent. Rejects with an error for the user. */
export async function connectBrowser(kind: AgentKind, port: number): Promise<{ file: string }> {
  await shareNpmSettings()
  const { program, browser } = AGENTS[kind]
  if (browser.written === 'by command') {
    await removeByCommand(program)
    await addByCommand(program, port)
    return { file: tilde(fileOf(kind)) }
  }
  const file = fileOf(kind)
  const text = readText(file)
  const after = browser.written === 'toml' ? tomlWith(text ?? '', port) : jsonWith(settingsIn(file, text), port)
  if (!browserConnected()[kind]) writeBackup(backupOf(kind), { file, text, after })
  writeText(file, after)
  return { file }
}

/** Updates the port for all agents that have the browser tool. */
export async function leadToBrowser(port: number): Promise<void> {
  for (const kind of AGENT_KINDS) {
    if (!browserConnected()[kind] || readText(fileOf(kind))?.includes(`${endpoint(port)}"`)) continue
    await disconnectBrowser(kind)
    await connectBrowser(kind, port)
  }
}

/** Removes the browser tool from an agent. Restores the previous file if it hasn't been edited since. */
export async function disconnectBrowser(kind: AgentKind): Promise<void> {
  const { program, browser } = AGENTS[kind]
  if (browser.written === 'by command') return removeByCommand(program)
  const file = fileOf(kind)
  const text = readText(file)
  const backup = readBackup(backupOf(kind), file)
  if (text !== null && backup?.after === text) {
    writeText(file, backup.text)
  } else if (text?.includes(NAME)) {
    writeText(file, browser.written === 'toml' ? tomlWithout(text) : settingsText(jsonWithout(settingsIn(file, text))))
  }
  removeBackup(backupOf(kind))
}

/** Adds our table at the end of the text, and removes an earlier one. */
export function tomlWith(text: string, port: number): string {
  const others = withoutTables(text, (header) => header === TABLE).trimEnd()
  return `${others}${others && '\n\n'}${tomlTable(port)}`
}

/**
 * Also removes subtables: Codex adds them when the user always allows a tool, and doesn't start if only they are left.
 */
export function tomlWithout(text: string): string {
  return withoutTables(text, (header) => header === TABLE || header.startsWith(BELOW_TABLE))
}

function withoutTables(text: string, isOurs: (header: string) => boolean): string {
  let isInside = false
  const lines = text.split('\n')
  const others = lines.filter((line) => {
    if (/^\s*\[/.test(line)) isInside = isOurs(line.trim())
    return !isInside
  })
  return others.length < lines.length ? others.join('\n').replace(/\n{3,}$/, '\n\n') : text
}

function tomlTable(port: number): string {
  const { command, args } = server(port)
  const list = args.map((arg) => JSON.stringify(arg)).join(', ')
  return `${TABLE}\ncommand = ${JSON.stringify(command)}\nargs = [${list}]\n`
}

function jsonWith(settings: Settings, port: number): string {
  return settingsText({ ...settings, mcpServers: { ...(settings.mcpServers as Settings), [NAME]: server(port) } })
}

function jsonWithout(settings: Settings): Settings {
  const { [NAME]: _ours, ...others } = (settings.mcpServers ?? {}) as Settings
  return { ...settings, mcpServers: others }
}

/** Agents start this in their project. Without the prefix, `npx` would use the packages and settings of the project. */
function server(port: number): { command: string; args: string[] } {
  return { command: 'npx', args: ['--prefix', home(), '-y', PLAYWRIGHT_MCP, '--cdp-endpoint', endpoint(port)] }
}

const endpoint = (port: number) => `http://127.0.0.1:${port}`

function addArguments(port: number): string[] {
  const { command, args } = server(port)
  return ['mcp', 'add', '--scope', 'user', NAME, '--', command, ...args]
}

/** Ignores failures, since the tool may not be there. */
async function removeByCommand(program: string): Promise<void> {
  await runProgram(program, ['mcp', 'remove', '--scope', 'user', NAME], { timeoutMs: COMMAND_MS })
}

async function addByCommand(program: string, port: number): Promise<void> {
  if (!isInstalled(program)) throw new Error(`${program} isn't on the PATH Quillo runs with.`)
  const { ok, reason } = await runProgram(program, addArguments(port), { timeoutMs: COMMAND_MS })
  if (!ok) throw new Error(`${program} mcp add failed: ${reason}`)
}

const fileOf = (kind: AgentKind) => AGENTS[kind].browser.file()
const backupOf = (kind: AgentKind) => `browser-${kind}`
