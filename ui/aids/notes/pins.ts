import { redraw } from '../../core/state/redraw.ts'
import { liveState } from '../browser/stream/tabs.ts'
import { drawNotes } from './marks.ts'
import { askPage } from './places/ask-page.ts'
import { isHere, noteEntries, notesState } from './state.ts'

const LOCATE_MS = 120

let isLocating = false
let locatedAt = 0
/** Whether a call was skipped and will be repeated. */
let isDue = false

export function forgetPlaces(): void {
  notesState.located = new Map()
  locatedAt = 0
}

/** Updates the positions of the notes, since the page may have scrolled or changed. */
export async function locatePins(): Promise<void> {
  const here = noteEntries().filter(isHere)
  if (!liveState.activeTab || here.length === 0) return
  if (isLocating || Date.now() - locatedAt < LOCATE_MS) {
    // There may be no further frame for a while, so try again later.
    if (!isDue) setTimeout(makeUp, LOCATE_MS)
    isDue = true
    return
  }
  isLocating = true
  locatedAt = Date.now()
  const anchors = Object.fromEntries(here.map(({ id, page }) => [id!, page.anchor]))
  const { at } = (await askPage<'locate'>({ op: 'locate', anchors })) ?? {}
  isLocating = false
  if (!at) return
  const { located } = notesState
  const before = JSON.stringify([...located])
  for (const [id, found] of Object.entries(at)) {
    const entry = here.find((one) => one.id === id)
    if (found && entry) entry.page.anchor.node = found.node
    located.set(id, found?.box ?? null)
  }
  if (JSON.stringify([...located]) === before) return
  drawNotes()
  if (notesState.isOn) redraw('pane')
}

function makeUp(): void {
  isDue = false
  void locatePins()
}
