import type { PageNote } from '../../../common/records/page-notes.ts'
import { currentAgent } from '../../core/change/changes.ts'
import { oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { queryOf, sessionQuery } from '../../core/engine/page-api.ts'
import { getJson, postJson, sendDelete } from '../../core/engine/requests.ts'
import { pageState } from '../../core/state/state.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { addRequest } from '../../review/talk/sending/drafts.ts'
import { drawAllNotes } from './marks.ts'
import { clearNotes } from './notes-cleared.ts'
import { writtenText } from './popup.ts'
import { dropWriting, isChanged, isWriting, notesState } from './state.ts'

const NOT_KEPT = 'Couldn’t keep that note'

const loadDrafts = oneAtATime(async (changeId) => {
  const notes = await getJson<PageNote[]>(`/api/notes${sessionQuery()}`).catch(() => [])
  if (changeId !== pageState.openId) return
  notesState.drafts = notes
  drawAllNotes()
})

/** Asks anew which notes wait to be sent. */
export async function loadNotes(): Promise<void> {
  if (pageState.openId) await loadDrafts(pageState.openId)
}

/** What stands in the popup, with all that it takes to keep it: by then the reviewer may have gone elsewhere. */
function written() {
  const { editing, pending, reading, change } = notesState
  return { text: writtenText(), editing, pending, reading, change }
}

async function keep({ text, editing, pending, reading, change }: ReturnType<typeof written>): Promise<boolean> {
  const path = `/api/notes${editing ? `/${editing}` : ''}${queryOf(change)}`
  if (editing && !text) await sendDelete(path)
  else if (editing) return (await postJson(path, { text })).ok
  else if (pending && text) {
    // A place that could not be read is known by where the reviewer pointed.
    const { page, crop } = pending.crop ? pending : ((await reading) ?? pending)
    const isInChange = change === pageState.openId && isChanged(page.file)
    return (await postJson(path, { text, page: isInChange ? { ...page, changed: true } : page, crop })).ok
  }
  return true
}

let saving: Promise<boolean> | undefined

/**
 * Keeps what stands in the popup. False when it could not be kept: then it stays open with its text. Whoever asks again
 * meanwhile, such as a press on the page, gets the same answer: the note would be there twice.
 */
export function saveNote(): Promise<boolean> {
  saving ??= saveOpen().finally(() => {
    saving = undefined
  })
  return saving
}

async function saveOpen(): Promise<boolean> {
  if (!(await keep(written()))) {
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

/** The reviewer goes elsewhere, and the popup with them: what stands in it waits in the tray. */
export function leaveNote(): void {
  const note = written()
  dropWriting()
  if (note.text) void keepLeft(note)
}

async function keepLeft(note: ReturnType<typeof written>): Promise<void> {
  const { text, change } = note
  if (await saving) return
  if (await keep(note)) {
    if (change === pageState.openId) await loadNotes()
    return
  }
  // Its worktree may have gone, and the text is still somebody's.
  addRequest(`${change} note`, text)
  toast(NOT_KEPT, { label: 'Copy its text', run: () => void copyText(text, 'Copied') })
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
  if (!clearNotes(pageState.openId ?? '', ids)) {
    toast('Couldn’t clear that')
    return
  }
  const { openResolved } = notesState
  if (openResolved && ids.includes(openResolved)) notesState.openResolved = undefined
  drawAllNotes()
}
