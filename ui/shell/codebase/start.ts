import { engineUrl } from '../../../common/engine-api.ts'
import { currentRepo } from '../../core/change/changes.ts'
import { postJson } from '../../core/engine/requests.ts'
import { rescan } from '../../core/engine/rescan.ts'
import { redraw, setView } from '../../core/state/redraw.ts'
import { codebaseState, marks, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { toggle } from '../../kit/toggle.ts'
import { openChange } from '../open/open-change.ts'
import { overview } from './cards/state.ts'
import { nextSort, type TableKey } from './cards/table-order.ts'
import { overviewHtml, profileText } from './page-view.ts'
import { openTableSheet, startSheet } from './sheet.ts'

const FLASH_MS = 1500

/** The Codebase page, an overview of the whole project. */
export function startCodebase(): void {
  setView('codebase', renderCodebase)
  startSheet()
  startFind()
  const onPage = (match: string, run: (el: HTMLElement) => void) =>
    on('click', `#atlasView ${match}`, (el) => {
      run(el)
      renderCodebase()
    })
  onPage('[data-show-all]', ({ dataset }) => overview.shownAll.add(dataset.showAll!))
  onPage('[data-unfold]', ({ dataset }) => toggleRow(dataset.unfold!))
  onPage('[data-sort]', ({ dataset }) => {
    overview.tableSort = nextSort(overview.tableSort, dataset.sort as TableKey)
  })
  onPage('#showProfile', () => {
    overview.profileShown = !overview.profileShown
  })
  on('click', '#adoptProfile', () => void adoptProfile())
  on('click', '#copyProfile', () => {
    void copyText(profileText(pageState.atlas!.suggestedProfile!.profile), 'Profile copied')
  })
  on('click', '#rescan', () => void rescan(currentRepo()!))
  on('click', '#atlasView [data-table]', ({ dataset }) => openTableSheet(dataset.table!))
  on('click', '#stackMore', () => document.querySelector('[data-cb=stack]')?.scrollIntoView({ block: 'start' }))
}

function toggleRow(key: string): void {
  toggle(overview.openRows, key)
}

function renderCodebase(): void {
  const { atlas } = pageState
  draw(byId('atlasView'), atlas ? overviewHtml(atlas) : missingHtml())
  if (atlas && codebaseState.atlasFocus) flashTable(codebaseState.atlasFocus)
}

function missingHtml(): Html {
  const { loading, error } = codebaseState
  if (loading) return html`<p class="hint">Reading the codebase…</p>`
  if (!error) return html`<p class="hint">No repository yet. Add a project from the project menu.</p>`
  return html`<p class="hint">${error}</p><p class="cbfoot"><button id="rescan" class="btn">Rescan</button></p>`
}

let flashing: string | undefined

/** Scrolls to a table and highlights it briefly. */
function flashTable(name: string): void {
  if (flashing === name) return
  flashing = name
  document.getElementById(`tbl-${name}`)?.scrollIntoView({ block: 'center' })
  setTimeout(() => {
    if (flashing !== name) return
    flashing = undefined
    codebaseState.atlasFocus = ''
    renderCodebase()
  }, FLASH_MS)
}

/** Opens the Codebase page at a table. */
export function showTable(name: string): void {
  openChange('atlas')
  codebaseState.atlasFocus = name
  overview.shownAll.add('tables')
  closeFind()
}

export async function adoptProfile(): Promise<void> {
  overview.adopting = true
  renderCodebase()
  const { error } = await postJson(engineUrl('POST /api/profile'), { repo: currentRepo() })
  overview.adopting = false
  toast(error ?? 'Profile saved · maps will update')
  if (!error) marks.profileSuggested = false
  renderCodebase()
  redraw('list')
}

function startFind(): void {
  on('input', '#cbfindInput', (field) => {
    overview.codebaseQuery = (field as HTMLInputElement).value
    renderCodebase()
  })
  on('keydown', '#cbfindInput', (_, event) => {
    const { key, isComposing } = event as KeyboardEvent
    if (key !== 'Escape' || isComposing) return
    event.stopPropagation()
    closeFind()
  })
  on('click', '#cbfindClose', closeFind)
}

export function openCodebaseFind(): void {
  if (!pageState.atlas) return
  overview.finding = true
  renderCodebase()
  const field = byId('cbfindInput') as HTMLInputElement
  field.focus()
  field.select()
}

function closeFind(): void {
  overview.finding = false
  overview.codebaseQuery = ''
  renderCodebase()
}

const cards = () => [...byId('atlasView').querySelectorAll<HTMLElement>('[data-cb]')]

/** Focuses the next (1) or previous (-1) card. */
export function stepCard(step: 1 | -1): void {
  const all = cards()
  overview.cardCursor = Math.max(0, Math.min(overview.cardCursor + step, all.length - 1))
  const card = all[overview.cardCursor]
  card?.scrollIntoView({ block: 'start' })
  card?.focus({ preventScroll: true })
}

/** Shows all rows of the card that was focused last. */
export function showWholeCard(): void {
  const key = cards()[overview.cardCursor]?.dataset.cb
  if (!key) return
  overview.shownAll.add(key)
  renderCodebase()
}
