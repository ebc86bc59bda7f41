import type { DiffHunk } from '../../../common/records/diff.ts'
import { perChange } from '../../core/state/per-change.ts'
import { flag } from '../../core/state/storage.ts'
import type { Fold } from './map-records.ts'

/** A kind of change that the map can leave out. */
export type ChangeKind = 'added' | 'modified' | 'deleted'

/** Nodes that light up on the map while the pointer is over their group. */
export const hoverState = perChange(() => ({ hoverIds: null as ReadonlySet<string> | null }))

export const showWiring = flag('quillmap-show-wiring', false)

export const mapFilters = Object.assign(
  perChange(() => ({
    hiddenKinds: new Set<ChangeKind>(),
    /** The key of the chapter that was widened to the whole map again. */
    chapterShownAll: '',
  })),
  {
    /** Keys of open folds, the one opened last at the end. */
    moreOpen: new Set<string>(),
    /** Those of the map as it was drawn last. */
    folds: new Map<string, Fold>() as ReadonlyMap<string, Fold>,
  },
)

/** The change overview, and the Agent tab in its place. */
export const paneState = {
  readAll: false,
  homeAllNew: false,
  readsOpen: false,
  /** Tables whose places are shown. */
  expandedWrites: new Set<string>(),
  /** What the person unfolded, and folded of what starts open. */
  openSections: new Set<string>(),
  closedSections: new Set<string>(),
}

export const issuesState = perChange(() => ({
  issuesMore: false,
  /** The open count of the Reaches strip. */
  reachPop: null as string | null,
  /** The file in the Code tab, when it isn't the selected node's own. */
  codeFile: null as string | null,
  /** Cards open under their lines, by what `cardKey` calls them. */
  openIssueCards: new Set<string>(),
}))

/** A definition that is looked at in the diff's place. */
export interface PeekEntry {
  file: string
  line: number
  name: string
  others: readonly { file: string; line: number }[]
  /** The file's. A new analysis forgets them until they are loaded again. */
  lines: readonly string[]
  /** Where pane and diff were scrolled to before. */
  ret: { y: number; dy: number; dx: number }
}

/** The Flow tab as a tree. */
export const flowTree = flag('quillmap-flowtree', false)

export const nodeDetailState = perChange(() => ({
  /** The one opened last is on top. */
  peek: [] as PeekEntry[],
}))

export const panelFlags = {
  /** The pane had the focus when it was drawn last. */
  panelFocused: false,
  /** Until then a drawing may bring the focus into the pane. */
  panelHoldUntil: 0,
}

/** By file path, except where it says otherwise. */
export const diffState = Object.assign(
  perChange(() => ({
    /** Numbers of the lines that were opened around the hunks. */
    shownLines: new Map<string, Set<number>>(),
    /** The row under the cursor, by its `data-ck`. */
    diffCursors: new Map<string, string>(),
    /** Deleted files that are shown whole. */
    shownDeletedFiles: new Set<string>(),
    sinceMode: new Map<string, 'since' | 'whole'>(),
    /** The line that its file was opened at. */
    asked: null as { path: string; line: number } | null,
  })),
  {
    /** What changed since a file was viewed, by change id, path and hash, joined by "|"; null while it is loaded. */
    sinceCache: new Map<string, DiffHunk[] | null>(),
  },
)
