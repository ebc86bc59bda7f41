import type { CaptureResult, HoverHit, TextHit } from '../../../common/records/browser.ts'
import type { PageBox, PageNote } from '../../../common/records/page-notes.ts'
import { pageState } from '../../core/state/state.ts'
import type { Point } from '../browser/stream/overlay.ts'
import { samePage } from '../browser/stream/page-url.ts'
import { shownUrl } from '../browser/stream/tabs.ts'
import type { NoteEntry } from './note-view.ts'
import { clearedNotes, isCleared } from './notes-cleared.ts'

export type NoteMode = 'element' | 'text' | 'area'

/** A note that is being written. Its picture comes once the engine has read the place. */
export type Begun = Pick<CaptureResult, 'page' | 'rects'> & { crop?: string }

/** What the reviewer notes on the watched page, and where they point. */
export const notesState = {
  isOn: false,
  mode: 'element' as NoteMode,
  /** The notes that wait in the tray. */
  drafts: [] as PageNote[],
  /** The note that is being written, and isn't kept yet; or the draft that is being changed. */
  pending: undefined as Begun | undefined,
  editing: undefined as string | undefined,
  /** The change that either belongs to. */
  change: null as string | null,
  /** The engine reads the place of a new note: gives what is known of it then. */
  reading: Promise.resolve<Begun | undefined>(undefined),
  openResolved: undefined as string | undefined,
  /** Where the engine found the notes' places on the page as it is now; null where it didn't. */
  located: new Map<string, PageBox | null>(),
  hover: undefined as (HoverHit & { label: string }) | undefined,
  /** It stays where it was let go until the engine has read what lies there. */
  drag: undefined as { from: Point; to: Point; isOver?: true } | undefined,
  dragged: undefined as TextHit | undefined,
}

export function dropWriting(): void {
  notesState.pending = undefined
  notesState.editing = undefined
}

export const isWriting = (): boolean => !!(notesState.pending || notesState.editing)

/** All notes of the change, the sent ones first. */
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

/** The note belongs to the page on show. */
export const isHere = ({ page }: Pick<NoteEntry, 'page'>): boolean => samePage(page.url, shownUrl())

/** Where on the page a note belongs; null when that has gone. */
export const notePlace = ({ id, page }: NoteEntry): PageBox | null => {
  const { located } = notesState
  return id && located.has(id) ? located.get(id)! : page.box
}

/** The change touches the file. */
export const isChanged = (file?: string): boolean =>
  !!file && pageState.analysis?.files.some(({ path }) => path === file) === true
