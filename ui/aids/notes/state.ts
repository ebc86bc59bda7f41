import type { CaptureResult, HoverHit, TextHit } from '../../../common/records/browser.ts'
import type { PageBox, PageNote } from '../../../common/records/page-notes.ts'
import { pageState } from '../../core/state/state.ts'
import type { Point } from '../browser/stream/overlay.ts'
import { samePage } from '../browser/stream/page-url.ts'
import { shownUrl } from '../browser/stream/tabs.ts'
import type { NoteEntry } from './note-view.ts'
import { clearedNotes, isCleared } from './notes-cleared.ts'

export type NoteMode = 'element' | 'text' | 'area'

/** A new note. `crop` is missing until the engine has read the place. */
export type Begun = Pick<CaptureResult, 'page' | 'rects'> & { crop?: string }

export const notesState = {
  isOn: false,
  mode: 'element' as NoteMode,
  /** Notes that haven't been sent. */
  drafts: [] as readonly PageNote[],
  /** The new note that is being written. `editing` is the id of a draft that is being changed. */
  pending: undefined as Begun | undefined,
  editing: undefined as string | undefined,
  /** The change that either of them belongs to. */
  change: null as string | null,
  /** Resolves when the engine has read the place of a new note, or has failed to. */
  reading: Promise.resolve<Begun | undefined>(undefined),
  openResolved: undefined as string | undefined,
  /** Positions on the current page by note id. Null if the engine didn't find the place. */
  located: new Map<string, PageBox | null>(),
  hover: undefined as (HoverHit & { label: string }) | undefined,
  /** Kept after the end of the drag, until the engine has read the selection. */
  drag: undefined as { from: Point; to: Point; isOver?: true } | undefined,
  dragged: undefined as TextHit | undefined,
}

export function dropWriting(): void {
  notesState.pending = undefined
  notesState.editing = undefined
}

export const isWriting = (): boolean => !!(notesState.pending || notesState.editing)

/** Returns all notes of the change, sent ones first. */
export function noteEntries(): NoteEntry[] {
  const cleared = clearedNotes(pageState.openId ?? '')
  const sent = pageState.comments.flatMap((comment): Omit<NoteEntry, 'n'>[] => {
    const { id, source, status, text, images } = comment
    if (source?.kind !== 'page' || isCleared(comment, cleared)) return []
    const state = status === 'resolved' ? 'resolved' : 'sent'
    return [{ id, page: source.page, state, text, ...(images?.[0] && { image: images[0] }), comment }]
  })
  const waiting = notesState.drafts.map(({ id, page, text, image }) => ({
    id,
    page,
    state: 'draft' as const,
    text,
    ...(image && { image }),
  }))
  return [...sent, ...waiting].map((entry, at) => ({ ...entry, n: at + 1 }))
}

/** Whether the note belongs to the current page. */
export const isHere = ({ page }: Pick<NoteEntry, 'page'>): boolean => samePage(page.url, shownUrl())

/** Returns the position of a note on the page, or null if its place is gone. */
export const notePlace = ({ id, page }: NoteEntry): PageBox | null => {
  const { located } = notesState
  return id && located.has(id) ? located.get(id)! : page.box
}

export const isChanged = (file?: string): boolean =>
  !!file && pageState.analysis?.files.some(({ path }) => path === file) === true
