import { filesByPath } from '../../core/change/change-index.ts'
import { changeOpen } from '../../core/change/changes.ts'
import { layersAllow } from '../../core/layers/layers.ts'
import { redraw, renderAll, setView } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { historyState, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { byId } from '../../kit/markup/elements.ts'
import { toast } from '../../kit/toast.ts'
import { closing } from '../../review/closing.ts'
import { nodeById, setSelectionPath } from '../../review/model/selection.ts'
import { makeCurrent } from '../../shell/open/bookkeeping.ts'
import { keepPlace } from '../../shell/open/last-place.ts'
import { rememberRecent } from '../../shell/open/recent-items.ts'
import { loadCurrentView } from '../../shell/open/view.ts'
import { leave, nextVisit, type Place, type Visits, withVisit } from './visits.ts'

let visits: Visits = { places: [], at: -1 }

/** The place to return to, while its change is loading. */
let restoring: Place | undefined

/**
 * The pane's last scroll position. It can't be read when a place is left, since the pane already shows the next one.
 */
let scrolled = 0

/** Adds the current place to the history. Called at the end of every full drawing. */
function pushHistory(): void {
  const { openId, selectedId, analysis } = pageState
  if (openId === null || restoring?.change === openId) return
  const node = selectedId === null ? undefined : nodeById(selectedId)
  if (analysis && node?.type === 'file' && filesByPath(analysis).has(node.file))
    rememberRecent(`f:${openId}:${node.file}`)
  visits = withVisit(leave(visits, scrolled), presentPlace(openId), historyState.replaceNextVisit)
  historyState.replaceNextVisit = false
  scrolled = byId('pane').scrollTop
  keepPlace()
}

function presentPlace(changeId: string): Place {
  const { selectedPath, tab } = pageState
  const { fileGroup } = reviewState
  const group = selectedPath.length === 0 && fileGroup ? { group: fileGroup } : {}
  return { change: changeId, path: selectedPath, tab, y: byId('pane').scrollTop, ...group }
}

/** Goes back (-1) or forward (1) in the history. */
export async function goHistory(step: 1 | -1): Promise<void> {
  const at = nextVisit(visits, step, isThere)
  const place = visits.places[at]
  if (!place) {
    toast(`Nothing further ${step < 0 ? 'back' : 'forward'}`)
    return
  }
  const left = pageState.selectedId
  visits = { ...(restoring ? visits : leave(visits, scrolled)), at }
  restoring = place
  try {
    if (place.change !== pageState.openId) await openAgain(place.change)
    // The user may have opened something else in the meantime.
    if (restoring === place && pageState.openId === place.change && changeOpen()) show(place, left)
  } finally {
    if (restoring === place) restoring = undefined
  }
}

const isThere = ({ change }: Place) => change === 'atlas' || pageState.changes.some(({ id }) => id === change)

/** Opens a change. Waits only if it isn't loaded yet. */
async function openAgain(changeId: string): Promise<void> {
  makeCurrent(changeId)
  redraw('list')
  const loading = loadCurrentView()
  if (!changeOpen()) await loading
}

function show({ change, path, tab, group, y }: Place, left: string | null): void {
  setSelectionPath(path.filter((id) => nodeById(id)))
  reviewState.fileGroup = group ?? null
  pageState.tab = tab
  renderAll()
  byId('pane').scrollTop = y
  // Some nodes may no longer exist. Update the place, so that the next drawing doesn't add it again.
  visits = { ...visits, places: visits.places.with(visits.at, presentPlace(change)) }
  if (!group || left === null) return
  document.querySelector<HTMLElement>(`#pane [data-sel="${CSS.escape(left)}"]`)?.focus({ preventScroll: true })
}

/** Closes the opened definition, or goes back if there is none. */
export function goBack(): void {
  if (closing.peek.isOpen()) closing.peek.close()
  else void goHistory(-1)
}

/** Starts the history, and handles the back and forward buttons of the mouse. */
export function startHistory(): void {
  setView('place', pushHistory)
  on('scroll', '#pane', (pane) => {
    scrolled = pane.scrollTop
  })
  const BACK = 3
  const FORWARD = 4
  // Both events would make the browser leave the page.
  for (const type of ['mousedown', 'mouseup'] as const) {
    addEventListener(type, (event) => {
      const isBack = event.button === BACK
      if (!isBack && event.button !== FORWARD) return
      if (!layersAllow(isBack ? 'histBack' : 'histFwd') || (!isBack && closing.peek.isOpen())) return
      event.preventDefault()
      if (type === 'mousedown') return
      if (isBack) goBack()
      else void goHistory(1)
    })
  }
}
