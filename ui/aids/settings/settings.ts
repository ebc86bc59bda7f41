import { type BodyOf, engineUrl } from '../../../common/engine-api.ts'
import type { AppInfo } from '../../../common/records/desktop.ts'
import type { UpdateChannel, UpdateState } from '../../../common/records/updates.ts'
import { rescan } from '../../core/engine/rescan.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { redraw, setView } from '../../core/state/redraw.ts'
import { desktop, listFlags, pageState, type Theme } from '../../core/state/state.ts'
import { setTheme } from '../../core/theme.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byIdOrNew } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { toast } from '../../kit/toast.ts'
import { aiState, lookUnlessLooking, setAiOn } from '../ai-source/ai-source.ts'
import { higherLayers } from '../higher-layers.ts'
import { refreshSetupInfo } from '../setup/agents/connections.ts'
import { loadSetupInfo, postSetup, setupState } from '../setup/setup-info.ts'
import { openSetup } from '../setup/setup-sheet.ts'
import { loadStory } from '../story/store.ts'
import { type SettingsSection, settingsSections } from './sections.ts'

/** The second click of a double click on "Remove" must not confirm the removal. */
const GUARD_MS = 500

interface Settings {
  section: SettingsSection
  /** Folder of the project whose removal has to be confirmed. `confirmShownAt` is when the question appeared. */
  confirm?: string
  confirmShownAt: number
}

let settings: Settings | undefined

/** Undefined in a browser. */
let app: AppInfo | undefined
let update: UpdateState | undefined

const layer: Layer = {
  el: () => document.getElementById('settings'),
  modal: true,
  keys: settingsKeyHandler,
  close() {
    layer.el()?.remove()
    settings = undefined
  },
}

const close = () => closeLayer(layer)

export function startSettings(): void {
  setView('settings', renderSettings)
  on('click', '[data-settings]', ({ dataset }) => openSettings(dataset.settings as SettingsSection))
  on('click', '#settings', (veil, { target }) => (target === veil ? close() : 'pass'))
  on('click', '#settingsClose', close)
  on('click', '#settings [data-section]', ({ dataset }) => showSection(dataset.section as SettingsSection))
  on(
    'click',
    '#settings [data-switch]',
    (el) => void turn(el.dataset.switch!, el.getAttribute('aria-checked') !== 'true'),
  )
  on('click', '#settings [data-seg]', ({ dataset }) => {
    const [name, value] = dataset.seg!.split(' ')
    if (name === 'theme') setTheme(value as Theme)
    else desktop?.setUpdateChannel(value as UpdateChannel)
    renderSettings()
  })
  on('change', '#settingsEditor', (select) => void savePrefs({ editor: (select as HTMLSelectElement).value }))
  startProjects()
  startAbout()
  on('click', '#regenerate', (_, event) => {
    const all = (event as MouseEvent).altKey
    void loadStory(pageState.openId!, true, all)
    toast(all ? 'Rewriting every summary of this change' : 'Rewriting what changed since the summaries were written')
  })
}

function startProjects(): void {
  on('click', '#settings [data-rescan]', ({ dataset }) => void rescan(dataset.rescan!))
  on('click', '#settings [data-remove]', ({ dataset }) => {
    Object.assign(settings!, { confirm: dataset.remove, confirmShownAt: performance.now() })
    renderSettings()
    document.getElementById('removeCancel')?.focus({ preventScroll: true })
  })
  on('click', '#removeCancel', dropConfirm)
  on('click', '#removeYes', ({ dataset }) => void removeProject(dataset.yes!))
  on('click', '#settingsAdd', () => {
    close()
    openSetup('project')
  })
}

function startAbout(): void {
  on('click', '#settingsFeedback', () => {
    close()
    pageState.feedback?.open('settings')
  })
  on('click', '#updateRestart', () => desktop?.restartToUpdate())
  on('click', '#updateCheck', () => void desktop?.checkUpdate().then(showUpdateState))
  on('click', '#settingsDiagnostics', () => desktop?.diagnostics())
  on('click', '#revealLogs', () => desktop?.reveal(app!.logs))
  on('click', '#revealHome', () => desktop?.reveal(setupState.info!.home))
}

export function openSettings(section: SettingsSection = 'general'): void {
  byIdOrNew('settings', { className: 'sheet' })
  settings = { section, confirmShownAt: 0 }
  aiState.tab = null
  renderSettings()
  openLayer(layer)
  if (section === 'ai') lookUnlessLooking()
  focusSection()
  void refreshSetupInfo()
  void loadApp()
  void desktop?.getUpdate().then(showUpdateState)
}

export function showUpdateState(state: UpdateState | null): void {
  if (state) update = state
  renderSettings()
}

async function loadApp(): Promise<void> {
  app = (await desktop?.getApp()) ?? app
  renderSettings()
}

function showSection(section: SettingsSection): void {
  Object.assign(settings!, { section, confirm: undefined })
  if (section === 'ai') lookUnlessLooking()
  renderSettings()
  focusSection()
}

function focusSection(): void {
  document.querySelector<HTMLElement>('#settings [data-section][aria-current]')?.focus({ preventScroll: true })
}

function dropConfirm(): void {
  settings!.confirm = undefined
  renderSettings()
  focusSection()
}

/** Does nothing while the dialog is closed. */
function renderSettings(): void {
  const el = layer.el()
  if (el && settings) draw(el, settingsHtml(settings))
}

function settingsHtml({ section, confirm }: Settings): Html {
  const { title, content } = settingsSections.find(({ id }) => id === section)!
  return html`<div role="dialog" aria-modal="true" aria-label="Settings" class="settings"><nav aria-label="Settings">${settingsSections.map(
    ({ id, title }) => html`<button data-section="${id}" aria-current="${id === section && 'true'}">${title}</button>`,
  )}</nav><div class="sethead"><h2>${title}</h2><button id="settingsClose" class="ibtn" aria-label="Close">${icons.close}</button></div><div id="set-${section}" class="setbody" tabindex="0" role="region" aria-label="${title}">${content(
    { info: setupState.info, desktop, app, update, confirm },
  )}</div></div>`
}

function settingsKeyHandler(event: KeyboardEvent): boolean {
  const { key, metaKey, ctrlKey } = event
  const step = (metaKey || ctrlKey) && { ']': 1, '[': -1 }[key]
  if (step) {
    const { length } = settingsSections
    const at = settingsSections.findIndex(({ id }) => id === settings!.section)
    settings!.section = settingsSections[(at + step + length) % length]!.id
    renderSettings()
    focusSection()
  } else if (key === 'Escape' && settings!.confirm) dropConfirm()
  else return false
  event.preventDefault()
  event.stopImmediatePropagation()
  return true
}

/** Saves preferences, and shows what the engine has stored. */
async function savePrefs(body: BodyOf<'POST /api/settings'>): Promise<void> {
  const { error } = await postSetup(engineUrl('POST /api/settings'), body)
  await loadSetupInfo()
  renderSettings()
  if (error) toast(error)
}

async function turn(name: string, wanted: boolean): Promise<void> {
  if (name === 'ai') await setAiOn(wanted)
  else if (name === 'openAtLogin' || name === 'keepRunning') {
    await desktop?.setApp({ [name]: wanted })
    await loadApp()
  } else await savePrefs({ [name]: wanted })
  if (name !== 'badge') return
  listFlags.lastBadge = -1
  redraw('badge')
}

async function removeProject(repo: string): Promise<void> {
  if (performance.now() - settings!.confirmShownAt < GUARD_MS) return
  const { removing } = listFlags
  removing.add(repo)
  try {
    const { error } = await postSetup(engineUrl('POST /api/repos/remove'), { repo })
    if (error) toast(error)
    if (settings) dropConfirm()
    await loadSetupInfo()
    renderSettings()
    await higherLayers.applyChanges()
  } finally {
    removing.delete(repo)
  }
}
