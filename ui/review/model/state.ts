import type { ChangeKind } from '../../../common/file-statuses.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { perChange } from '../../core/state/per-change.ts'
import { flag } from '../../core/state/storage.ts'
import type { Fold } from './map-records.ts'

/** Nodes to highlight on the map while the pointer is over their group. */
export const hoverState = perChange(() => ({ hoverIds: null as ReadonlySet<string> | null }))

export const showWiring = flag('quillmap-show-wiring', false)

export const mapFilters = Object.assign(
  perChange(() => ({
    hiddenKinds: new Set<ChangeKind>(),
    /** The key of the walkthrough part for which the map shows everything again. */
    chapterShownAll: '',
  })),
  {
    /** Keys of the open folds, the one opened last at the end. */
    moreOpen: new Set<string>(),
    /** The folds of the map as it was last drawn, by box id. */
    folds: new Map<string, Fold>() as ReadonlyMap<string, Fold>,
  },
)

/** State of the change overview, and of the Agent tab that can replace it. */
export const paneState = {
  readAll: false,
  homeAllNew: false,
  readsOpen: false,
  /** Tables whose locations are shown. */
  expandedWrites: new Set<string>(),
  /** Sections that the user has opened, and those that the user has closed although they are open by default. */
  openSections: new Set<string>(),
  closedSections: new Set<string>(),
}

export const issuesState = perChange(() => ({
  issuesMore: false,
  /** The key of the open count in the Reaches strip. */
  reachPop: null as string | null,
  /** The file in the Code tab, if it isn't the selected node's own. */
  codeFile: null as string | null,
  /** Cards that are open below their lines, by `cardKey`. */
  openIssueCards: new Set<string>(),
}))

/** A source file that is shown instead of the diff. */
export interface PeekEntry {
  file: string
  line: number
  name: string
  others: readonly { file: string; line: number }[]
  /** All lines of the file. Kept here, because a new analysis drops the cached ones until they are loaded again. */
  lines: readonly string[]
  /** The scroll positions of the pane (`y`) and the diff to return to. */
  ret: { y: number; dy: number; dx: number }
}

/** Whether the Flow tab shows a tree. */
export const flowTree = flag('quillmap-flowtree', false)

export const nodeDetailState = perChange(() => ({
  /** The file opened last is at the end. */
  peek: [] as PeekEntry[],
}))

export const panelFlags = {
  /** Whether the pane has taken the focus since it was last requested. */
  panelFocused: false,
  /** Until this time, in milliseconds, a redraw may move the focus into the pane. */
  panelHoldUntil: 0,
}

/** Maps are keyed by file path, unless stated otherwise. */
export const diffState = Object.assign(
  perChange(() => ({
    /** Numbers of the lines that the user has opened around the hunks. */
    shownLines: new Map<string, Set<number>>(),
    /** The `data-ck` of the row with the cursor. */
    diffCursors: new Map<string, string>(),
    /** Deleted files that are shown completely. */
    shownDeletedFiles: new Set<string>(),
    sinceMode: new Map<string, 'since' | 'whole'>(),
    /** The line at which a file was opened. */
    asked: null as { path: string; line: number } | null,
  })),
  {
    /**
     * Hunks since the user viewed a file, by change id, path and hash, joined with `|`. Null while they are loading.
     */
    sinceCache: new Map<string, DiffHunk[] | null>(),
  },
)
