import { AGENT_KINDS, AGENT_NAMES } from '../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { OfferedRepo } from '../../../common/records/setup.ts'
import { visibleChanges } from '../../core/change/changes.ts'
import { browserState, fetchBrowserInfo } from '../../core/engine/browser-info.ts'
import { usageEvent } from '../../core/engine/page-api.ts'
import { getJson, postJson } from '../../core/engine/requests.ts'
import { closeLayer, isOpen, type Layer, openLayer, placeBelow, toggleLayer } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { redraw, setView } from '../../core/state/redraw.ts'
import { desktop, listFlags, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { upstairs } from '../upstairs.ts'
import { agentNotes, changePart, copySetupPrompt, exactLines, refreshSetupInfo } from './connections.ts'
import { loadSetupInfo, missingConnections, postSetup, setupState } from './setup-info.ts'
import { agentsStepHtml, projectStepHtml, type Setup } from './steps.ts'
import { applyPicks, offerWork, startPicks } from './work-pick.ts'
import { renderWorkPickRows, workPickStepHtml } from './work-pick-step.ts'

const POLL_MS = 3000
const UNREACHABLE = "Couldn't reach Quillo."
const STEPS = ['project', 'agents', 'pick'] as const
const LABELS = { project: 'Add a project', agents: 'Connect agents', pick: 'Pick your work' }

let setup: Setup | undefined

/** Asks whether an agent has done what the copied prompt says. */
let poll: ReturnType<typeof setInterval> | undefined

const layer: Layer = {
  el: () => (setup ? byId('setup') : null),
  modal: true,
  keys(event) {
    if (event.key !== 'Escape') return false
    event.preventDefault()
    event.stopImmediatePropagation()
    // Without a project there is nothing to go back to.
    if (!isFirstRun()) leave()
    return true
  },
}

const connectLayer: Layer = {
  el: () => document.getElementById('connectSheet'),
  modal: true,
  close() {
    const kind = setup?.sheet
    if (setup) Object.assign(setup, { sheet: undefined, lines: undefined })
    drawSetup()
    document.getElementById(`more-${kind}`)?.focus({ preventScroll: true })
  },
}

const menus = Object.fromEntries(
  AGENT_KINDS.map((kind) => [kind, menuLayer(`menu-${kind}`, `more-${kind}`, drawSetup)]),
) as Record<AgentKind, Layer>

const isFirstRun = () => listFlags.repoList.length === 0

/** Puts the way from a new project to its changes in place. */
export function startSetup(): void {
  setView('setup', drawSetup)
  startPicks(() => setup?.pick, drawSetup)
  on('click', '#pickApply', () => void applyWorkPicks())
  on('click', '#setupClose', leave)
  on('click', '#setup [data-advance]', () => void advanceSetup())
  startAdding()
  startConnecting()
}

function startAdding(): void {
  on('click', '#setupFolder', () => void chooseFolder())
  on('input', '#setupPath', (field) => {
    if (setup) setup.typed = (field as HTMLInputElement).value
  })
  on('submit', '#setupAdd', (_, event) => {
    event.preventDefault()
    const path = setup?.typed.trim()
    if (path) void addSetupProject(path)
  })
  on('click', '#setup [data-found]', ({ dataset }) => void addSetupProject(dataset.found!))
  on('dragover', '#setup', (el, event) => {
    if (!desktop?.droppedPath || setup?.step !== 'project') return
    event.preventDefault()
    el.classList.add('drop')
  })
  on('dragleave', '#setup', (el, event) => {
    if (!el.contains((event as DragEvent).relatedTarget as Node)) el.classList.remove('drop')
  })
  on('drop', '#setup', (el, event) => {
    event.preventDefault()
    el.classList.remove('drop')
    const [file] = (event as DragEvent).dataTransfer?.files ?? []
    const path = file && desktop?.droppedPath?.(file)
    if (path && setup?.step === 'project') void addSetupProject(path)
  })
}

async function chooseFolder(): Promise<void> {
  const path = await desktop?.pickFolder()
  if (path) await addSetupProject(path)
}

function startConnecting(): void {
  on('click', '[data-connect]', () => openSetup('agents'))
  on('click', '[data-copyprompt]', () => void copyAndWait())
  on('click', '[data-connectagent]', ({ dataset }) => void connectAgent(dataset.connectagent as AgentKind))
  on('click', '[data-agentmenu]', ({ dataset }) => toggleLayer(menus[dataset.agentmenu as AgentKind]))
  on('click', '[data-agentdo]', ({ dataset }) => {
    const [doing, kind] = dataset.agentdo!.split(' ') as [string, AgentKind]
    closeLayer(menus[kind])
    if (doing === 'see') openConnectSheet(kind)
    else void (doing === 'copy' ? copyAndWait(kind) : disconnectAgent(kind))
  })
  on('click', '#connectClose', () => closeLayer(connectLayer))
  on('click', '#connectSheet', (veil, { target }) => (target === veil ? closeLayer(connectLayer) : 'pass'))
  on('click', '#connectLines', () => void toggleExactLines())
}

/** Some sheet of the setup is open. */
export const setupOpen = () => setup !== undefined

/** The list of changes is another: brings the open work picker up to date. */
export function refreshPickRows(): void {
  if (setup?.pick?.ids) drawSetup()
}

export function openSetup(step: 'welcome' | 'project' | 'agents' = 'project'): void {
  usageEvent('setup opened', { step })
  begin(step === 'agents' ? 'agents' : 'project')
  drawSetup()
  // The page has just asked when it began.
  if (step === 'welcome' && setupState.info) void fetchBrowserInfo()
  else void refreshSetupInfo()
  const own = setup!
  void getJson<{ found: OfferedRepo[] }>('/api/found').then(
    ({ found }) => {
      own.found = found
      drawSetup()
    },
    () => {},
  )
}

function begin(step: Setup['step']): void {
  setup = { step, isFirst: isFirstRun(), connected: [], connecting: [], typed: '' }
  openLayer(layer)
}

function close(): void {
  for (const open of [...Object.values(menus), connectLayer, layer]) closeLayer(open)
  setup = undefined
  drawSetup()
}

/** The step that is on screen. */
let drawnStep: Setup['step'] | undefined

function drawSetup(): void {
  const el = byId('setup')
  el.hidden = !setup
  if (!setup) {
    drawnStep = undefined
    el.replaceChildren()
    return
  }
  const { step, pick } = setup
  el.className = isFirstRun() ? 'sheet firstrun' : 'sheet'
  draw(el, sheetHtml(setup))
  if (pick?.ids) draw(byId('pickRows'), renderWorkPickRows(pick, pageState.sessions))
  for (const kind of AGENT_KINDS) {
    const menu = document.getElementById(`menu-${kind}`)
    if (menu) placeBelow(menu, byId(`more-${kind}`), { width: 220, align: 'right' })
  }
  if (step === drawnStep) return
  drawnStep = step
  const first = el.querySelector<HTMLElement>('#setupPath, .btn.primary, .btn') ?? el.querySelector('button')
  first?.focus({ preventScroll: true })
}

function sheetHtml(own: Setup): Html {
  const at = STEPS.indexOf(own.step)
  const way = (own.pick?.inFlow ?? true) && progressHtml(at)
  return html`<div role="dialog" aria-modal="true" aria-label="Set up Quillo" class="card setup">${way}${
    !isFirstRun() && html`<button id="setupClose" class="ibtn" aria-label="Close">${icons.close}</button>`
  }${stepHtml(own)}</div>`
}

function progressHtml(at: number): Html {
  return html`<p class="way">${STEPS.map(
    (_, step) => html`<i class="${step < at ? 'past' : step === at && 'here'}"></i>`,
  )}<span>${LABELS[STEPS[at]!]}</span></p>`
}

function stepHtml(own: Setup): Html {
  const { info } = setupState
  if (own.step === 'project') return projectStepHtml(own, info, desktop !== undefined)
  if (own.step === 'pick') return workPickStepHtml(own.pick!, own.name!, pageState.sessions)
  const menu = AGENT_KINDS.find((kind) => isOpen(menus[kind]))
  return agentsStepHtml(own, { info, browser: browserState.info, waiting: poll !== undefined, menu })
}

async function addSetupProject(path: string): Promise<void> {
  const own = setup
  if (!own || own.busy) return
  Object.assign(own, { busy: true, error: undefined })
  drawSetup()
  const reply = await postSetup<{ repo: string; name: string; already: boolean }>('/api/repos', { path }, UNREACHABLE)
  if (setup !== own) return
  own.busy = false
  const { repo, name, already } = reply
  if (!reply.ok || !repo || already) {
    own.error = already ? `Already watching ${name}.` : (reply.error ?? 'Something went wrong.')
    drawSetup()
    // What was pressed was disabled meanwhile, and lost the focus.
    document.getElementById('setupPath')?.focus({ preventScroll: true })
    return
  }
  Object.assign(own, { repo, name })
  const info = await loadSetupInfo()
  if (setup !== own) return
  if (!own.isFirst && info?.agents.some(({ connected }) => connected)) {
    await advanceSetup()
    return
  }
  own.step = 'agents'
  drawSetup()
  usageEvent('setup step', { step: 'agents' })
  // So that the code is read by the time somebody looks at it.
  getJson(`/api/atlas?repo=${encodeURIComponent(repo)}`).catch(() => {})
}

/** Goes on to the next step, or out. */
async function advanceSetup(): Promise<void> {
  if (!setup) return
  const { step, repo, name, pick } = setup
  if (repo && name && step !== 'pick') await openWorkPicker(repo, name, true)
  else if (pick?.inFlow === false) close()
  else await finishSetup()
}

/** Out, and not on to the person's work. */
function leave(): void {
  if (!setup) return
  setup.name = undefined
  void advanceSetup()
}

export async function openWorkPicker(repo: string, name: string, inFlow: boolean, toOlder = false): Promise<void> {
  if (!setup) begin('pick')
  const own = setup!
  const pick = { inFlow, on: new Set<string>() }
  Object.assign(own, { step: 'pick', repo, name, pick })
  if (inFlow) usageEvent('setup step', { step: 'pick' })
  drawSetup()
  const offered = await offerWork(repo, inFlow, () => setup === own && own.pick === pick)
  if (!offered) return
  if (offered === 'few') {
    await finishSetup()
    return
  }
  Object.assign(pick, offered)
  drawSetup()
  byId('setup').querySelector<HTMLElement>('#pickApply')?.focus({ preventScroll: true })
  if (toOlder) document.getElementById('pickOlder')?.scrollIntoView({ block: 'start' })
}

async function applyWorkPicks(): Promise<void> {
  const pick = setup?.pick
  if (!pick?.ids) return
  const tell = applyPicks(pick)
  if (pick.inFlow) {
    await finishSetup()
    return
  }
  close()
  await upstairs.applySessions(pageState.sessions)
  tell()
}

async function finishSetup(): Promise<void> {
  const own = setup
  if (!own) return
  close()
  await upstairs.applySessions()
  const { repo, name, isFirst, connected } = own
  const isWatched = repo !== undefined && listFlags.repoList.includes(repo)
  if (!isWatched) await upstairs.loadCurrentView()
  // The page has shown the Codebase page until now.
  else if (isFirst) upstairs.openFirstVisible()
  else upstairs.pickProject(repo)

  const hooked = setupState.info?.agents.flatMap((agent) => (agent.connected ? agent.kind : [])) ?? []
  const agents = [...new Set([...connected, ...hooked])].map((kind) => AGENT_NAMES[kind])
  usageEvent('setup finished', { agents: agents.length, project: name ? 'added' : 'none' })
  if (!name) return
  const count = visibleChanges().filter((change) => change.repoPath === repo).length
  const parts = [`Watching ${name}`, count > 0 && plural(count, 'change'), `${agents.join(', ')} connected`]
  toast(agents.length > 0 ? parts.filter(Boolean).join(' · ') : `${parts[0]} · connect an agent anytime in Settings`)
}

async function connectAgent(kind: AgentKind): Promise<void> {
  const own = setup
  const agent = setupState.info?.agents.find((each) => each.kind === kind)
  if (!own || !agent || own.connecting.includes(kind)) return
  closeLayer(connectLayer)
  own.connecting.push(kind)
  drawSetup()
  const { npx, connected } = browserState.info ?? {}
  const hooksError = agent.connected ? undefined : await changePart('hooks', kind, true)
  const needsBrowser = !hooksError && npx !== false && !connected?.[kind]
  const error = hooksError ?? (needsBrowser ? await changePart('browser', kind, true) : undefined)
  agentNotes.errors.set(kind, error ?? '')
  if (!hooksError) own.connected.push(kind)
  await refreshSetupInfo()
  own.connecting = own.connecting.filter((each) => each !== kind)
  drawSetup()
  // With the last agent there is one thing left to do.
  if (document.activeElement !== document.body) return
  document.querySelector<HTMLElement>('#setup .primary[data-advance]')?.focus({ preventScroll: true })
}

async function disconnectAgent(kind: AgentKind): Promise<void> {
  const own = setup
  const errors = [await changePart('hooks', kind, false), await changePart('browser', kind, false)]
  const error = errors.find(Boolean)
  agentNotes.errors.set(kind, error ?? '')
  if (own && !errors[0]) own.connected = own.connected.filter((each) => each !== kind)
  if (!error) toast(`Disconnected ${AGENT_NAMES[kind]}`)
  await refreshSetupInfo()
}

function openConnectSheet(kind: AgentKind): void {
  if (!setup) return
  Object.assign(setup, { sheet: kind, lines: undefined })
  drawSetup()
  openLayer(connectLayer)
  byId('connectClose').focus({ preventScroll: true })
}

async function toggleExactLines(): Promise<void> {
  const own = setup
  const kind = own?.sheet
  if (!own || !kind) return
  const lines = own.lines ? undefined : [...(await exactLines('hooks', kind)), ...(await exactLines('browser', kind))]
  if (own.sheet === kind) own.lines = lines
  drawSetup()
}

/** Hands the person the prompt for their agent, and looks whether that does what it says. */
async function copyAndWait(only?: AgentKind): Promise<void> {
  if (!(await copySetupPrompt(only)) || !setup) return
  clearInterval(poll)
  poll = setInterval(() => void lookForAgents(), POLL_MS)
  drawSetup()
}

function stopPoll(): void {
  clearInterval(poll)
  poll = undefined
}

async function lookForAgents(): Promise<void> {
  if (!setup || !setupState.info) {
    stopPoll()
    return
  }
  const before = new Set(setupState.info.agents.flatMap(({ kind, connected }) => (connected ? kind : [])))
  const asking = poll
  await Promise.all([loadSetupInfo(), fetchBrowserInfo()])
  // An earlier look may have found them all meanwhile.
  if (!setup || poll !== asking) return
  const { info } = setupState
  const browser = browserState.info
  for (const { kind, connected } of info.agents) if (connected && !before.has(kind)) setup.connected.push(kind)
  const isWanted = browser && Object.values(browser.connected).some(Boolean)
  if (isWanted && browser.status.state === 'stopped') void postJson('/api/browser/start')
  const { hooks, browser: tools } = missingConnections(info, browser)
  const isDone = hooks.length + tools.length === 0
  if (isDone) stopPoll()
  redraw('setup')
  if (isDone) toast('All agents connected')
}
