import { AGENT_KINDS, AGENT_NAMES, perAgent } from '../../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../../common/records/agents.ts'
import { browserState } from '../../../core/engine/browser-info.ts'
import { closeLayer, isOpen, type Layer, openLayer, toggleLayer } from '../../../core/layers/layers.ts'
import { menuLayer } from '../../../core/layers/menu-layer.ts'
import { redraw } from '../../../core/state/redraw.ts'
import { on } from '../../../kit/events.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { toast } from '../../../kit/toast.ts'
import { setupState } from '../setup-info.ts'
import { sheetState } from '../state.ts'
import { agentNotes, changePart, exactLines, refreshSetupInfo } from './connections.ts'
import { copyAndWait } from './prompt.ts'

/** The sheet "What Connect changes". */
const changesLayer: Layer = {
  el: () => document.getElementById('connectSheet'),
  modal: true,
  close() {
    const { setup } = sheetState
    const kind = setup?.sheet
    if (setup) Object.assign(setup, { sheet: undefined, lines: undefined })
    redraw('setup')
    document.getElementById(`more-${kind}`)?.focus({ preventScroll: true })
  },
}

const menus = perAgent((kind) => menuLayer(`menu-${kind}`, `more-${kind}`, () => redraw('setup')))

/** Returns the agent whose menu is open. */
export const openAgentMenu = (): AgentKind | undefined => AGENT_KINDS.find((kind) => isOpen(menus[kind]))

/** Closes the menus and the sheet of this step. */
export function closeAgentLayers(): void {
  for (const open of [...Object.values(menus), changesLayer]) closeLayer(open)
}

export function startConnecting(): void {
  on('click', '[data-copyprompt]', () => void copyAndWait())
  on('click', '[data-connectagent]', ({ dataset }) => void connectAgent(dataset.connectagent as AgentKind))
  on('click', '[data-agentmenu]', ({ dataset }) => toggleLayer(menus[dataset.agentmenu as AgentKind]))
  on('click', '[data-agentdo]', ({ dataset }) => {
    const [doing, kind] = dataset.agentdo!.split(' ') as [string, AgentKind]
    closeLayer(menus[kind])
    if (doing === 'see') showChanges(kind)
    else void (doing === 'copy' ? copyAndWait(kind) : disconnectAgent(kind))
  })
  on('click', '#connectClose', () => closeLayer(changesLayer))
  on('click', '#connectSheet', (veil, { target }) => (target === veil ? closeLayer(changesLayer) : 'pass'))
  on('click', '#connectLines', () => void toggleExactLines())
}

async function connectAgent(kind: AgentKind): Promise<void> {
  const own = sheetState.setup
  const agent = setupState.info?.agents.find((each) => each.kind === kind)
  if (!own || !agent || own.connecting.includes(kind)) return
  closeLayer(changesLayer)
  own.connecting.push(kind)
  redraw('setup')
  const { npx, connected } = browserState.info ?? {}
  const hooksError = agent.connected ? undefined : await changePart('hooks', kind, true)
  const needsBrowser = !hooksError && npx !== false && !connected?.[kind]
  const error = hooksError ?? (needsBrowser ? await changePart('browser', kind, true) : undefined)
  agentNotes.errors.set(kind, error ?? '')
  if (!hooksError) own.connected.push(kind)
  await refreshSetupInfo()
  own.connecting = own.connecting.filter((each) => each !== kind)
  redraw('setup')
  // After the last agent, the only thing left is to continue, so focus that button.
  if (document.activeElement !== document.body) return
  document.querySelector<HTMLElement>('#setup .primary[data-advance]')?.focus({ preventScroll: true })
}

async function disconnectAgent(kind: AgentKind): Promise<void> {
  const own = sheetState.setup
  const errors = [await changePart('hooks', kind, false), await changePart('browser', kind, false)]
  const error = errors.find(Boolean)
  agentNotes.errors.set(kind, error ?? '')
  if (own && !errors[0]) own.connected = own.connected.filter((each) => each !== kind)
  if (!error) toast(`Disconnected ${AGENT_NAMES[kind]}`)
  await refreshSetupInfo()
}

function showChanges(kind: AgentKind): void {
  if (!sheetState.setup) return
  Object.assign(sheetState.setup, { sheet: kind, lines: undefined })
  redraw('setup')
  openLayer(changesLayer)
  byId('connectClose').focus({ preventScroll: true })
}

async function toggleExactLines(): Promise<void> {
  const own = sheetState.setup
  const kind = own?.sheet
  if (!own || !kind) return
  const lines = own.lines ? undefined : [...(await exactLines('hooks', kind)), ...(await exactLines('browser', kind))]
  if (own.sheet === kind) own.lines = lines
  redraw('setup')
}
