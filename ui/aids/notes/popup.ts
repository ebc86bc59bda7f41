import type { PageBox } from '../../../common/records/page-notes.ts'
import { draw, fragment } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { onStage, stageEl } from '../browser/stream/screen.ts'
import { type NoteEntry, noteChipHtml, resolvedHtml, writingHtml } from './note-view.ts'
import { placeNote } from './places/note-place.ts'
import { type Begun, isChanged, notePlace, notesState } from './state.ts'

/** Returns the text in the popup. */
export const writtenText = (): string => document.querySelector<HTMLTextAreaElement>('#nText')?.value.trim() ?? ''

/**
 * Draws the popup for the note that is being written, or for a resolved one. Keeps the popup of the same note, because
 * it contains the user's text.
 */
export function drawPopup(all: NoteEntry[]): void {
  const popup = byId('bvNote')
  const { pending, editing, openResolved } = notesState
  const edited = all.find(({ id }) => id === editing)
  const done = all.find(({ id }) => id === openResolved)
  const key = pending ? 'new' : edited ? edited.id! : done ? `done:${done.id}` : ''
  if (popup.dataset.key === key) return
  popup.dataset.key = key
  popup.hidden = key === ''
  popup.ariaLabel = key.startsWith('done:') ? 'Resolved note' : 'Note'
  if (!key) return
  const page = pending?.page ?? (edited ?? done)!.page
  const view =
    pending || edited
      ? writingHtml(page, isChanged(page.file), edited?.text ?? '', !edited)
      : resolvedHtml(done!, all.filter(({ state }) => state === 'resolved').length)
  // Use new elements, because the text field may contain another note's text.
  popup.replaceChildren()
  draw(popup, view)
  placePopup(edited || done ? (notePlace((edited ?? done)!) ?? page.box) : page.box)
  const field = popup.querySelector<HTMLElement>('#nText, #nClear')
  field?.focus({ preventScroll: true })
  if (field instanceof HTMLTextAreaElement) field.setSelectionRange(field.value.length, field.value.length)
}

/** Shows what the engine has read about the place of a new note. Keeps the text. */
export function refinePopup({ page }: Begun): void {
  const chip = byId('bvNote').querySelector('.nchip')
  chip?.replaceWith(fragment(noteChipHtml(page, isChanged(page.file))))
  placePopup(page.box)
}

function placePopup(beside: PageBox): void {
  const [popup, stage, banner] = [byId('bvNote'), stageEl(), byId('bvBanner')]
  const size = { w: popup.offsetWidth, h: popup.offsetHeight }
  const bottom = banner.hidden ? stage.clientHeight : banner.offsetTop
  const { left, top } = placeNote(onStage(beside), size, { w: stage.clientWidth, h: stage.clientHeight }, bottom)
  Object.assign(popup.style, { left: `${left}px`, top: `${top}px` })
}
