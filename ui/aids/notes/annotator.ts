import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { openFileAt } from '../../review/model/selection.ts'
import { openThread } from '../../review/talk/card-controls.ts'
import type { Overlay } from '../browser/stream/overlay.ts'
import { browserShown } from '../browser/stream/tabs.ts'
import { deleteNote, leaveNote, loadNotes, saveNote, sendNotes, takeOff } from './keeping.ts'
import { addNoteLayers, drawAllNotes, drawNotes } from './marks.ts'
import { forgetPlaces, locatePins } from './pins.ts'
import { forgetPointer, leavePage, movePointer, pressPointer, releasePointer } from './pointing.ts'
import { writtenText } from './popup.ts'
import { dropWriting, type NoteMode, noteEntries, notesState } from './state.ts'

/** The notes on the watched page. */
export const noteOverlay: Overlay = {
  on: () => notesState.isOn,
  setOn,
  count: () => notesState.drafts.length,
  load: () => void loadNotes(),
  draw: drawNotes,
  send: () => void sendNotes(),
  locatePins: () => void locatePins(),
  dismiss: closeResolved,
  down: pressPointer,
  move: movePointer,
  up: releasePointer,
  leave: leavePage,
  navigated: showOtherPage,
  leaveTab() {
    forgetPointer()
    leaveNote()
  },
  reset: showOtherChange,
}

/** Lets the user leave notes for the agent on the watched page. */
export function startNotes(): void {
  addNoteLayers()
  on('click', '[data-note-mode]', ({ dataset }) => {
    if (dataset.noteMode) chooseMode(dataset.noteMode as NoteMode)
    else setOn(false)
  })
  on('click', '[data-pin]', ({ dataset }) => openPin(dataset.pin))

  on('click', '#nSave', () => void saveNote())
  on('keydown', '#bvNote', (_, event) => {
    const { key, metaKey, ctrlKey } = event as KeyboardEvent
    if (key === 'Enter' && (metaKey || ctrlKey) && !notesState.openResolved) void saveNote()
    else if (key === 'Escape') {
      dropWriting()
      notesState.openResolved = undefined
      drawAllNotes()
    } else return
    event.preventDefault()
    event.stopPropagation()
  })
  on('click', '[data-note-done]', ({ dataset }) => {
    const id = notesState.openResolved!
    if (dataset.noteDone === 'open') openNote(id)
    else takeOff(dataset.noteDone === 'all' ? resolvedIds() : [id])
  })

  on('click', '[data-note-delete]', ({ dataset }) => void deleteNote(dataset.noteDelete!))
  on('click', '[data-note-clear]', ({ dataset }) => takeOff([dataset.noteClear!]))
  on('click', '[data-note-file]', ({ dataset }) => {
    setOn(false)
    openFileAt(dataset.noteFile!, Number(dataset.line) || undefined, { compose: false })
  })
  on('click', '[data-note]', ({ dataset }) => {
    if (dataset.note) openNote(dataset.note)
  })
  on('click', '[data-notes]', ({ dataset }) => (dataset.notes === 'send' ? void sendNotes() : takeOff(resolvedIds())))
}

function setOn(isOn: boolean): void {
  if (isOn === notesState.isOn) return
  notesState.isOn = isOn
  forgetPointer()
  notesState.openResolved = undefined
  if (!isOn) leaveNote()
  // This also updates the button in the toolbar.
  if (browserShown()) redraw('browser')
  else drawNotes()
  redraw('pane')
}

function chooseMode(mode: NoteMode): void {
  notesState.mode = mode
  notesState.hover = undefined
  drawNotes()
}

/** Opens a draft for editing, or the comment of a sent note. */
function openNote(id: string): void {
  const entry = noteEntries().find((one) => one.id === id)
  notesState.openResolved = undefined
  if (entry?.state === 'draft') {
    if (notesState.editing !== id) leaveNote()
    Object.assign(notesState, { editing: id, change: pageState.openId })
    drawAllNotes()
  } else if (entry) {
    setOn(false)
    openThread(id)
  }
}

/** Resolved notes open in a popup on the page. A second click closes them. */
function openPin(id: string | undefined): void {
  const entry = noteEntries().find((one) => one.id === id)
  if (entry?.state !== 'resolved') {
    if (entry) openNote(entry.id!)
    return
  }
  leaveNote()
  notesState.openResolved = notesState.openResolved === entry.id ? undefined : entry.id
  drawNotes()
}

function closeResolved(): boolean {
  if (!notesState.openResolved) return false
  notesState.openResolved = undefined
  drawNotes()
  return true
}

const resolvedIds = () => noteEntries().flatMap(({ id, state }) => (state === 'resolved' && id ? id : []))

function showOtherPage(): void {
  forgetPointer()
  notesState.openResolved = undefined
  forgetPlaces()
  // Keep what the user is writing, because agents may open another page at any time.
  if (!writtenText()) dropWriting()
  drawAllNotes()
  void locatePins()
}

function showOtherChange(): void {
  notesState.isOn = false
  forgetPointer()
  leaveNote()
  notesState.openResolved = undefined
  forgetPlaces()
  notesState.drafts = []
  void loadNotes()
}
