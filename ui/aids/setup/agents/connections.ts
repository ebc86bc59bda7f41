import { AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../../common/records/agents.ts'
import { browserState, fetchBrowserInfo } from '../../../core/engine/browser-info.ts'
import { getJson, postJson } from '../../../core/engine/requests.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { copyText, toast } from '../../../kit/toast.ts'
import { loadSetupInfo, missingConnections, postSetup, setupState } from '../setup-info.ts'

/** Hooks deliver comments to an agent. With the browser tool, the user can watch it test. */
export type Part = 'hooks' | 'browser'

const FOLLOW_MS = 3000

/** Shown in setup and settings. Kept until the page is reloaded. */
export const agentNotes = {
  /** Why a connection couldn't be changed, or what is left to do, by agent. */
  errors: new Map<AgentKind, string>(),
  /** The lines shown in the settings, by agent. */
  previews: { hooks: new Map<AgentKind, string[]>(), browser: new Map<AgentKind, string[]>() },
}

export function drawAgents(): void {
  redraw('setup')
  redraw('settings')
}

/** Reloads the state of the agents and their browser, and redraws them. */
export async function refreshSetupInfo(): Promise<void> {
  await Promise.all([loadSetupInfo(), fetchBrowserInfo()])
  drawAgents()
  followInstall()
}

let follows: ReturnType<typeof setTimeout> | undefined

/** During the installation of the browser, polls its state while the page shows it. There is a single timer. */
function followInstall(): void {
  const { status } = browserState.info ?? {}
  if (follows || status?.state !== 'missing' || !status.installing) return
  follows = setTimeout(async () => {
    follows = undefined
    if (!document.querySelector('.agitem')) return
    await fetchBrowserInfo()
    drawAgents()
    followInstall()
  }, FOLLOW_MS)
}

/** Connects or disconnects a part of an agent. Returns the error if that failed. */
export async function changePart(part: Part, kind: AgentKind, on: boolean): Promise<string | undefined> {
  const path = part === 'hooks' ? '/api/hooks' : '/api/browser/connect'
  return (await postSetup(path, { kind, remove: !on })).error
}

/** Returns the lines that connecting would add to the agent's settings. */
export async function exactLines(part: Part, kind: AgentKind): Promise<string[]> {
  const path = part === 'hooks' ? '/api/hooks/preview' : '/api/browser/preview'
  const { lines } = await getJson<{ lines?: string[] }>(`${path}?kind=${kind}`).catch(() => ({ lines: undefined }))
  return lines ?? []
}

/** Copies a prompt from the engine. Returns false if that failed. */
export async function copyPrompt(path: string, copied: string): Promise<boolean> {
  const { prompt } = await getJson<{ prompt?: string }>(path).catch(() => ({ prompt: undefined }))
  if (prompt) return copyText(prompt, copied)
  toast("Couldn't make the prompt")
  return false
}

/** Copies a prompt that sets up all missing connections, for all agents or for one. */
export async function copySetupPrompt(only?: AgentKind): Promise<boolean> {
  const { info } = setupState
  if (!info) return false
  const { hooks, browser, found } = missingConnections(info, browserState.info, only)
  const path = `/api/setup/prompt?hooks=${hooks}&browser=${browser}&found=${found}`
  return copyPrompt(path, `Copied · paste it into ${only ? AGENT_NAMES[only] : 'your main agent'}`)
}

/** `doing` is "install", "start" or "stop". */
export async function changeBrowser(doing: string): Promise<void> {
  await postJson(`/api/browser/${doing}`)
  await fetchBrowserInfo()
  drawAgents()
  followInstall()
}
