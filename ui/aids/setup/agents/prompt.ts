import { engineUrl } from '../../../../common/engine-api.ts'
import type { AgentKind } from '../../../../common/records/agents.ts'
import { browserState, fetchBrowserInfo } from '../../../core/engine/browser-info.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { toast } from '../../../kit/toast.ts'
import { loadSetupInfo, missingConnections, setupState } from '../setup-info.ts'
import { sheetState } from '../state.ts'
import { copySetupPrompt } from './connections.ts'

const POLL_MS = 3000

/** Checks whether an agent has followed the copied prompt. */
let poll: ReturnType<typeof setInterval> | undefined

/** Whether the prompt was copied, and connections are still missing. */
export const isWaiting = (): boolean => poll !== undefined

/** Copies the prompt, and polls until all agents are connected. */
export async function copyAndWait(only?: AgentKind): Promise<void> {
  if (!(await copySetupPrompt(only)) || !sheetState.setup) return
  clearInterval(poll)
  poll = setInterval(() => void lookForAgents(), POLL_MS)
  redraw('setup')
}

function stopWaiting(): void {
  clearInterval(poll)
  poll = undefined
}

async function lookForAgents(): Promise<void> {
  if (!sheetState.setup || !setupState.info) {
    stopWaiting()
    return
  }
  const before = new Set(setupState.info.agents.flatMap(({ kind, connected }) => (connected ? kind : [])))
  const asking = poll
  await Promise.all([loadSetupInfo(), fetchBrowserInfo()])
  const { setup } = sheetState
  // An earlier request may have found that all agents are connected.
  if (!setup || poll !== asking) return
  const { info } = setupState
  const browser = browserState.info
  for (const { kind, connected } of info.agents) if (connected && !before.has(kind)) setup.connected.push(kind)
  const isWanted = browser && Object.values(browser.connected).some(Boolean)
  if (isWanted && browser.status.state === 'stopped') void postJson(engineUrl('POST /api/browser/start'))
  const { hooks, browser: tools } = missingConnections(info, browser)
  const isDone = hooks.length + tools.length === 0
  if (isDone) stopWaiting()
  redraw('setup')
  if (isDone) toast('All agents connected')
}
