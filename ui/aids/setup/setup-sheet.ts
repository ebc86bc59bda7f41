import { AGENT_NAMES } from '../../../common/agent-kinds.ts'
import { engineUrl } from '../../../common/engine-api.ts'
import { visibleChanges } from '../../core/change/changes.ts'
import { fetchBrowserInfo } from '../../core/engine/browser-info.ts'
import { usageEvent } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { listFlags, pageState } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { higherLayers } from '../higher-layers.ts'
import { refreshSetupInfo } from './agents/connections.ts'
import { closeAgentLayers } from './agents/step-actions.ts'
import { setupState } from './setup-info.ts'
import { drawSetup } from './sheet-view.ts'
import { isFirstRun, type Setup, sheetState } from './state.ts'
import { applyPicks, offerWork } from './work-pick.ts'

const layer: Layer = {
  el: () => (sheetState.setup ? byId('setup') : null),
  modal: true,
  keys(event) {
    if (event.key !== 'Escape') return false
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!sheetState.setup?.isFirst) leaveSetup()
    return true
  },
}

export const setupOpen = (): boolean => sheetState.setup !== undefined

/** Updates the work picker when the list of changes is updated. */
export function refreshPickRows(): void {
  if (sheetState.setup?.pick?.ids) drawSetup()
}

/** Opens the setup of a new project, or the step for agents. */
export function openSetup(step: 'welcome' | 'project' | 'agents' = 'project'): void {
  usageEvent('setup opened', { step })
  const own = begin(step === 'agents' ? 'agents' : 'project')
  drawSetup()
  // When the page has just opened, it has already requested the setup information.
  if (step === 'welcome' && setupState.info) void fetchBrowserInfo()
  else void refreshSetupInfo()
  void getJson(engineUrl('GET /api/found')).then(
    ({ found }) => {
      own.found = found
      drawSetup()
    },
    () => {},
  )
}

function begin(step: Setup['step']): Setup {
  const own: Setup = { step, isFirst: isFirstRun(), connected: [], connecting: [], typed: '' }
  sheetState.setup = own
  openLayer(layer)
  return own
}

function close(): void {
  closeAgentLayers()
  closeLayer(layer)
  sheetState.setup = undefined
  drawSetup()
}

/** Continues with the next step, or finishes setup. */
export async function advanceSetup(): Promise<void> {
  const { setup } = sheetState
  if (!setup) return
  const { step, repo, name, pick } = setup
  if (repo && name && step !== 'pick') await openWorkPicker(repo, name, true)
  else if (pick?.inFlow === false) close()
  else await finish()
}

/** Finishes setup without the work picker. */
export function leaveSetup(): void {
  const { setup } = sheetState
  if (!setup) return
  setup.name = undefined
  void advanceSetup()
}

/** Lets the user pick which changes of a project are listed, as the last step of setup (`inFlow`) or separately. */
export async function openWorkPicker(repo: string, name: string, inFlow: boolean, toOlder = false): Promise<void> {
  const own = sheetState.setup ?? begin('pick')
  const pick = { inFlow, on: new Set<string>() }
  Object.assign(own, { step: 'pick', repo, name, pick })
  if (inFlow) usageEvent('setup step', { step: 'pick' })
  drawSetup()
  const offered = await offerWork(repo, inFlow, () => sheetState.setup === own && own.pick === pick)
  if (!offered) return
  if (offered === 'few') {
    await finish()
    return
  }
  Object.assign(pick, offered)
  drawSetup()
  byId('setup').querySelector<HTMLElement>('#pickApply')?.focus({ preventScroll: true })
  if (toOlder) document.getElementById('pickOlder')?.scrollIntoView({ block: 'start' })
}

/** Lists the picked changes, and closes the sheet. */
export async function applyWorkPicks(): Promise<void> {
  const pick = sheetState.setup?.pick
  if (!pick?.ids) return
  const tell = applyPicks(pick)
  if (pick.inFlow) {
    await finish()
    return
  }
  close()
  await higherLayers.applyChanges(pageState.changes)
  tell()
}

/** Closes the sheet, and shows the project. */
async function finish(): Promise<void> {
  const own = sheetState.setup
  if (!own) return
  close()
  await higherLayers.applyChanges()
  const { repo, name, isFirst, connected } = own
  const isWatched = repo !== undefined && listFlags.repoList.includes(repo)
  if (!isWatched) await higherLayers.loadCurrentView()
  // On the first run, the Codebase page is still open.
  else if (isFirst) higherLayers.openFirstVisible()
  else higherLayers.pickProject(repo)

  const hooked = setupState.info?.agents.flatMap((agent) => (agent.connected ? agent.kind : [])) ?? []
  const agents = [...new Set([...connected, ...hooked])].map((kind) => AGENT_NAMES[kind])
  usageEvent('setup finished', { agents: agents.length, project: name ? 'added' : 'none' })
  if (!name) return
  const count = visibleChanges().filter((change) => change.repoPath === repo).length
  const parts = [`Watching ${name}`, count > 0 && plural(count, 'change'), `${agents.join(', ')} connected`]
  toast(agents.length > 0 ? parts.filter(Boolean).join(' · ') : `${parts[0]} · connect an agent anytime in Settings`)
}
