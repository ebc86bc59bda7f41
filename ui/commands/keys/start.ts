import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { exportedPage } from '../../core/state/state.ts'
import { tourState } from '../../core/walk-model.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId, byIdOrNew } from '../../kit/markup/elements.ts'
import { currentDiff } from '../../review/model/scroll.ts'
import { startInputMode } from './input-mode.ts'
import { orderGroups } from './key-filter.ts'
import { KEY_SHEET_GROUPS, savedPageGroups } from './key-sheet-groups.ts'
import { type KeySheet, keySheetView } from './key-sheet-view.ts'
import { startTypingOn } from './typing-on.ts'

let sheet: KeySheet | null = null

/**
 * Starts keyboard handling and the shortcut sheet. `searchCommands` searches the commands for a text without matches.
 */
export function startKeys(searchCommands: (text: string) => void): void {
  startInputMode()
  startTypingOn()
  on('click', '#keysBtn, #changeMenu [data-do="keys"]', () => toggleKeySheet())
  on('click', '#keysheet', (scrim, { target }) => (target === scrim ? closeSheet() : 'pass'))
  on('click', '#keysClose', closeSheet)
  on('input', '#keysFilter', (field) => setText((field as HTMLInputElement).value))
  on('click', '#keysCommands', () => {
    const text = sheet?.text ?? ''
    closeSheet()
    searchCommands(text)
  })
  on('click', '#keysSide [data-keys-group]', ({ dataset }) => goToGroup(Number(dataset.keysGroup)))
  on('scroll', '#keysBody', noteScroll)
}

/** Opens or closes the shortcut sheet. Toggles it by default. */
export function toggleKeySheet(open = sheet === null): void {
  if (open) openSheet()
  else closeSheet()
}

export const keySheetOpen = () => sheet !== null

const layer: Layer = {
  el: () => document.getElementById('keysheet'),
  modal: true,
  cascade: true,
  shortcuts: (id) => id.startsWith('keys') || id === 'back',
  keys: (event) => {
    const taken = sheet !== null && takeKey(sheet, event)
    if (taken) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    return taken
  },
  close() {
    sheet = null
    layer.el()?.remove()
  },
}

function openSheet(): void {
  const first = fittingGroup()
  const groups = exportedPage ? savedPageGroups() : KEY_SHEET_GROUPS
  sheet = { groups: orderGroups(groups, first), first, text: '', at: 0 }
  byIdOrNew('keysheet', { className: 'sheet' })
  drawSheet(sheet)
  openLayer(layer)
  byId('keysFilter').focus({ preventScroll: true })
}

function closeSheet(): void {
  closeLayer(layer)
}

function drawSheet(shown: KeySheet): void {
  sheet = shown
  draw(byId('keysheet'), keySheetView(shown))
}

/** Returns the name of the group for what the user is doing. */
function fittingGroup(): string | undefined {
  if (tourState.tour) return 'Walkthrough'
  const focused = document.activeElement?.id
  if (focused === 'map') return 'Map'
  if (focused === 'sessions' || focused === 'ftree') return 'Files & tree'
  return currentDiff() ? 'Diff' : undefined
}

function takeKey(shown: KeySheet, { key, metaKey, ctrlKey, altKey }: KeyboardEvent): boolean {
  if (metaKey || ctrlKey || altKey) return false
  if (document.activeElement?.id !== 'keysFilter') {
    const place = /^[1-8]$/.test(key) && !shown.text.trim() ? Number(key) - 1 : undefined
    if (place !== undefined) goToGroup(place)
    return place !== undefined
  }
  if (key === 'Escape' && shown.text) setText('')
  else if (key === 'Escape' || (key === '?' && !shown.text)) closeSheet()
  else return false
  return true
}

function setText(text: string): void {
  if (!sheet) return
  drawSheet({ ...sheet, text, at: 0 })
  byId('keysBody').scrollTop = 0
}

const sections = () => [...byId('keysBody').querySelectorAll<HTMLElement>('section')]

function goToGroup(place: number): void {
  const body = byId('keysBody')
  body.scrollTop += sections()[place]!.getBoundingClientRect().top - body.getBoundingClientRect().top
}

/** Highlights the name of the group at the top of the list. */
function noteScroll(body: HTMLElement): void {
  if (!sheet || sheet.text.trim()) return
  const top = body.getBoundingClientRect().top
  const at = Math.max(
    0,
    sections().findLastIndex((section) => section.getBoundingClientRect().top <= top + 8),
  )
  if (at !== sheet.at) drawSheet({ ...sheet, at })
}
