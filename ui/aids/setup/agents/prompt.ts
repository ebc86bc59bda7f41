import type { AgentKind } from '../../../../common/records/agents.ts'
import { browserState, fetchBrowserInfo } from '../../../core/engine/browser-info.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { toast } from '../../../kit/toast.ts'
import { loadSetupInfo, missingConnections, setupState } from '../setup-info.ts'
import { sheetState } from '../state.ts'
import { copySetupPrompt } from './connections.ts'

const POLL_MS = 3000

/** Asks whether an agent has done what the copied prompt says. */
let poll: ReturnType<typeof setInterval> | undefined

/** The prompt was copied, and some agent isn't connected yet. */
export const isWaiting = (): boolean => poll !== undefined

/** Hands the person the prompt for their agent, and looks whether that does what it says. */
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
  // An earlier look may have found them all meanwhile.
  if (!setup || poll !== asking) return
  const { info } = setupState
  const browser = browserState.info
  for (const { kind, connected } of info.agents) if (connected && !before.has(kind)) setup.connected.push(kind)
  const isWanted = browser && Object.values(browser.connected).some(Boolean)
  if (isWanted && browser.status.state === 'stopped') void postJson('/api/browser/start')
  const { hooks, browser: tools } = missingConnections(info, browser)
  const isDone = hooks.length + tools.length === 0
  if (isDone) stopWaiting()
  redraw('setup')
  if (isDone) toast('All agents connected')
}
