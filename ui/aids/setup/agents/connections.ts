import { AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import { type EngineUrl, engineUrl } from '../../../../common/engine-api.ts'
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
  const url = engineUrl(part === 'hooks' ? 'POST /api/hooks' : 'POST /api/browser/connect')
  return (await postSetup(url, { kind, remove: !on })).error
}

/** Returns the lines that connecting would add to the agent's settings. */
export async function exactLines(part: Part, kind: AgentKind): Promise<string[]> {
  const url = engineUrl(part === 'hooks' ? 'GET /api/hooks/preview' : 'GET /api/browser/preview', { kind })
  const preview = await getJson(url).catch(() => undefined)
  return preview?.lines ?? []
}

type PromptAddress = 'GET /api/setup/prompt' | 'GET /api/hooks/prompt' | 'GET /api/browser/prompt'

/** Copies a prompt from the engine. Returns false if that failed. */
export async function copyPrompt(url: EngineUrl<PromptAddress>, copied: string): Promise<boolean> {
  const reply = await getJson(url).catch(() => undefined)
  if (reply?.prompt) return copyText(reply.prompt, copied)
  toast("Couldn't make the prompt")
  return false
}

/** Copies a prompt that sets up all missing connections, for all agents or for one. */
export async function copySetupPrompt(only?: AgentKind): Promise<boolean> {
  const { info } = setupState
  if (!info) return false
  const { hooks, browser, found } = missingConnections(info, browserState.info, only)
  const url = engineUrl('GET /api/setup/prompt', { hooks, browser, found })
  return copyPrompt(url, `Copied · paste it into ${only ? AGENT_NAMES[only] : 'your main agent'}`)
}

export async function changeBrowser(doing: 'install' | 'start' | 'stop'): Promise<void> {
  await postJson(engineUrl(`POST /api/browser/${doing}`))
  await fetchBrowserInfo()
  drawAgents()
  followInstall()
}
