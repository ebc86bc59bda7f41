import { AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../../common/records/agents.ts'
import { browserState, fetchBrowserInfo } from '../../../core/engine/browser-info.ts'
import { getJson, postJson } from '../../../core/engine/requests.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { copyText, toast } from '../../../kit/toast.ts'
import { loadSetupInfo, missingConnections, postSetup, setupState } from '../setup-info.ts'

/** The two ways in which an agent is connected: comments reach it, and the person can watch it test. */
export type Part = 'hooks' | 'browser'

const FOLLOW_MS = 3000

/** What setup and settings show of the agents beside what the engine tells; it lasts as long as the page. */
export const agentNotes = {
  /** Why an agent couldn't be connected or taken back, or what is left to do, in a sentence. */
  errors: new Map<AgentKind, string>(),
  /** The exact lines on show in the settings, by the agent's kind. */
  previews: { hooks: new Map<AgentKind, string[]>(), browser: new Map<AgentKind, string[]>() },
}

/** Draws the agents wherever they are shown. */
export function drawAgents(): void {
  redraw('setup')
  redraw('settings')
}

/** Has the agents drawn as they are now. */
export async function refreshSetupInfo(): Promise<void> {
  await Promise.all([loadSetupInfo(), fetchBrowserInfo()])
  drawAgents()
  followInstall()
}

let follows: ReturnType<typeof setTimeout> | undefined

/** While the browser is being installed, and someone looks, its state is asked again and again. One timer for the page. */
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

/** Connects a part of an agent or takes it back. Gives why that failed. */
export async function changePart(part: Part, kind: AgentKind, on: boolean): Promise<string | undefined> {
  const path = part === 'hooks' ? '/api/hooks' : '/api/browser/connect'
  return (await postSetup(path, { kind, remove: !on }, "Couldn't reach Quillo.")).error
}

/** The lines that connecting would add to the agent's settings. */
export async function exactLines(part: Part, kind: AgentKind): Promise<string[]> {
  const path = part === 'hooks' ? '/api/hooks/preview' : '/api/browser/preview'
  const { lines } = await getJson<{ lines?: string[] }>(`${path}?kind=${kind}`).catch(() => ({ lines: undefined }))
  return lines ?? []
}

/** Puts a prompt on the clipboard that has an agent do the rest. */
export async function copyPrompt(path: string, copied: string): Promise<boolean> {
  const { prompt } = await getJson<{ prompt?: string }>(path).catch(() => ({ prompt: undefined }))
  if (prompt) return copyText(prompt, copied)
  toast("Couldn't make the prompt")
  return false
}

/** The prompt for all that is missing, on this machine or for one agent. */
export async function copySetupPrompt(only?: AgentKind): Promise<boolean> {
  const { info } = setupState
  if (!info) return false
  const { hooks, browser, found } = missingConnections(info, browserState.info, only)
  const path = `/api/setup/prompt?hooks=${hooks}&browser=${browser}&found=${found}`
  return copyPrompt(path, `Copied · paste it into ${only ? AGENT_NAMES[only] : 'your main agent'}`)
}

/** Installs, starts or stops the agents' browser. */
export async function changeBrowser(doing: string): Promise<void> {
  await postJson(`/api/browser/${doing}`)
  await fetchBrowserInfo()
  drawAgents()
  followInstall()
}
