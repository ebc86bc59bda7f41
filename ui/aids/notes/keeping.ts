import { engineUrl } from '../../../common/engine-api.ts'
import { currentAgent } from '../../core/change/changes.ts'
import { oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson, postJson, sendDelete } from '../../core/engine/requests.ts'
import { pageState } from '../../core/state/state.ts'
import { copyText, toast } from '../../kit/toast.ts'
import { addRequest } from '../../review/talk/sending/drafts.ts'
import { drawAllNotes } from './marks.ts'
import { clearNotes } from './notes-cleared.ts'
import { writtenText } from './popup.ts'
import { dropWriting, isChanged, isWriting, notesState } from './state.ts'

const NOT_KEPT = 'Couldn’t keep that note'
const NOT_DELETED = 'Couldn’t delete that note'

const loadDrafts = oneAtATime(async (changeId) => {
  const notes = await getJson(engineUrl('GET /api/notes', openChange())).catch(() => [])
  if (changeId !== pageState.openId) return
  notesState.drafts = notes
  drawAllNotes()
})

/** Loads the drafts of the open change. */
export async function loadNotes(): Promise<void> {
  if (pageState.openId) await loadDrafts(pageState.openId)
}

/** Returns the text in the popup, and what is needed to save it after the user has gone elsewhere. */
function written() {
  const { editing, pending, reading, change } = notesState
  return { text: writtenText(), editing, pending, reading, change }
}

/** Returns the error message if that fails. */
async function keep({
  text,
  editing,
  pending,
  reading,
  change,
}: ReturnType<typeof written>): Promise<string | undefined> {
  const s = change ?? ''
  if (editing) {
    const note = { s, id: editing }
    const reply = text
      ? postJson(engineUrl('POST /api/notes/:id', note), { text }, NOT_KEPT)
      : sendDelete(engineUrl('DELETE /api/notes/:id', note), NOT_DELETED)
    return (await reply).error
  }
  if (pending && text) {
    // If the engine couldn't read the place, save what was known when the note was started.
    const { page, crop } = pending.crop ? pending : ((await reading) ?? pending)
    const isInChange = change === pageState.openId && isChanged(page.file)
    const body = { text, page: isInChange ? { ...page, changed: true as const } : page, crop }
    return (await postJson(engineUrl('POST /api/notes', { s }), body, NOT_KEPT)).error
  }
  return undefined
}

let saving: Promise<boolean> | undefined

/**
 * Saves the text in the popup. If that fails, it returns false, and the popup stays open. Calls during a save get the
 * same result, so that the note isn't saved twice.
 */
export function saveNote(): Promise<boolean> {
  saving ??= saveOpen().finally(() => {
    saving = undefined
  })
  return saving
}

async function saveOpen(): Promise<boolean> {
  const error = await keep(written())
  if (error) {
    toast(error)
    return false
  }
  dropWriting()
  await loadNotes()
  return true
}

/** Closes the popup. Saves its text if there is any. */
export function saveOrDrop(): void {
  if (writtenText()) void saveNote()
  else {
    dropWriting()
    drawAllNotes()
  }
}

/** Closes the popup when the user goes elsewhere, and saves its text as a draft. */
export function leaveNote(): void {
  const note = written()
  dropWriting()
  if (note.text) void keepLeft(note)
}

async function keepLeft(note: ReturnType<typeof written>): Promise<void> {
  const { text, change } = note
  if (await saving) return
  const error = await keep(note)
  if (!error) {
    if (change === pageState.openId) await loadNotes()
    return
  }
  // The worktree may have been deleted. Don't lose the user's text.
  addRequest(`${change} note`, text)
  toast(error, { label: 'Copy its text', run: () => void copyText(text, 'Copied') })
}

/** Sends all drafts to the agent, including the one that is being written. */
export async function sendNotes(): Promise<void> {
  if (isWriting() && writtenText() && !(await saveNote())) return
  if (notesState.drafts.length === 0) return
  const to = currentAgent()?.key
  const { error } = await postJson(engineUrl('POST /api/notes/send', openChange()), { to }, 'Couldn’t send the notes')
  if (error) {
    toast(error)
    return
  }
  dropWriting()
  await loadNotes()
}

export async function deleteNote(id: string): Promise<void> {
  if (notesState.editing === id) notesState.editing = undefined
  const { error } = await sendDelete(engineUrl('DELETE /api/notes/:id', { ...openChange(), id }), NOT_DELETED)
  if (error) toast(error)
  await loadNotes()
}

/** Hides sent notes in the tray and on the page. */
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
