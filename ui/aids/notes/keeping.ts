import type { PageNote } from '../../../common/records/page-notes.ts'
import { currentAgent } from '../../core/change/changes.ts'
import { oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { getJson, postJson, sendDelete } from '../../core/engine/requests.ts'
import { pageState } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'
import { drawAllNotes } from './marks.ts'
import { clearNotes } from './notes-cleared.ts'
import { writtenText } from './popup.ts'
import { dropWriting, isChanged, isWriting, notesState } from './state.ts'

const NOT_KEPT = 'Couldn’t keep that note'

const loadDrafts = oneAtATime(async (change) => {
  const notes = await getJson<PageNote[]>(`/api/notes${sessionQuery()}`).catch(() => [])
  if (change !== pageState.cur) return
  notesState.drafts = notes
  drawAllNotes()
})

/** Asks anew which notes wait to be sent. */
export async function loadNotes(): Promise<void> {
  if (pageState.cur) await loadDrafts(pageState.cur)
}

let saving: Promise<boolean> | undefined

/**
 * Keeps what stands in the popup. False when it could not be kept: then it stays open with its text. Whoever asks again
 * meanwhile, such as a press on the page, gets the same answer: the note would be there twice.
 */
export function saveNote(): Promise<boolean> {
  saving ??= keep().finally(() => {
    saving = undefined
  })
  return saving
}

async function keep(): Promise<boolean> {
  const { editing } = notesState
  const text = writtenText()
  const path = `/api/notes${editing ? `/${editing}` : ''}${sessionQuery()}`
  let kept = true
  if (editing && !text) await sendDelete(path)
  else if (editing) kept = (await postJson(path, { text })).ok
  else if (notesState.pending && text) {
    await notesState.reading
    // Dropped, since nothing is there to note: that was said.
    if (!notesState.pending?.crop) return false
    const { page, crop } = notesState.pending
    kept = (await postJson(path, { text, page: isChanged(page.file) ? { ...page, changed: true } : page, crop })).ok
  }
  if (!kept) {
    toast(NOT_KEPT)
    return false
  }
  dropWriting()
  await loadNotes()
  return true
}

/** Closes the popup: what stands in it is kept, and nothing when nothing does. */
export function saveOrDrop(): void {
  if (writtenText()) void saveNote()
  else {
    dropWriting()
    drawAllNotes()
  }
}

/** Gives the agent all drafts, with the one that is being written. */
export async function sendNotes(): Promise<void> {
  if (isWriting() && writtenText() && !(await saveNote())) return
  if (notesState.drafts.length === 0) return
  const { ok } = await postJson(`/api/notes/send${sessionQuery()}`, { to: currentAgent()?.key })
  if (!ok) {
    toast('Couldn’t send the notes')
    return
  }
  dropWriting()
  await loadNotes()
}

/** Deletes a draft. */
export async function deleteNote(id: string): Promise<void> {
  if (notesState.editing === id) notesState.editing = undefined
  await sendDelete(`/api/notes/${id}${sessionQuery()}`)
  await loadNotes()
}

/** Takes sent notes off the tray and the page. */
export function takeOff(ids: readonly string[]): void {
  if (ids.length === 0) return
  if (!clearNotes(pageState.cur ?? '', ids)) {
    toast('Couldn’t clear that')
    return
  }
  const { openResolved } = notesState
  if (openResolved && ids.includes(openResolved)) notesState.openResolved = undefined
  drawAllNotes()
}
