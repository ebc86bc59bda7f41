import type { Comment } from '../../common/records/comments.ts'
import type { PageInfo, PageNote } from '../../common/records/page-notes.ts'

/** The notes in the worktree's tray, oldest first. */
export function loadNotes(_worktree: string): readonly PageNote[] {
  return []
}

/** `crop` is a PNG. Throws "empty note". */
export function addNote(_worktree: string, _note: { text: string; page: PageInfo; crop?: Uint8Array }): PageNote {
  throw new Error('empty note')
}

/** Throws "no note <id>" and "empty note". */
export function updateNote(_worktree: string, id: string, _text: string): PageNote {
  throw new Error(`no note ${id}`)
}

export function removeNote(_worktree: string, _id: string): void {}

/** Turns the whole tray into open comments in one write, for the session with key `to` when one is given. */
export function sendNotes(_worktree: string, _to?: string): readonly Comment[] {
  return []
}
