import type { DiffHunk } from '../../../common/records/diff.ts'
import type { MapNode } from '../../../common/records/map.ts'
import type { Chapter, FileGroup, LineSelection } from '../../core/review-port.ts'
import { flag } from '../../core/storage.ts'
import type { Fold, ViewEdge } from './map-records.ts'

/** A kind of change that the map can leave out. */
export type ChangeKind = 'added' | 'modified' | 'deleted'

/** What lights up while the pointer is over it, and the files that the pane lists in place of a node. */
export const hoverState = {
  fileGroup: null as FileGroup | null,
  hoverIds: null as ReadonlySet<string> | null,
}

export const changedOnly = flag('quillmap-changed-only', false)
export const showWiring = flag('quillmap-show-wiring', false)
export const minimapOn = flag('quillmap-minimap', false)
/** The pane takes the whole window. */
export const wideMode = flag('quillmap-wide', false)

export const mapFilters = {
  hiddenKinds: new Set<ChangeKind>(),
  /** The key of the chapter that was widened to the whole map again. */
  chapterShownAll: '',
  /** Keys of open folds, the one opened last at the end. */
  moreOpen: new Set<string>(),
}

/** The map as it was drawn last. */
export const mapLayout = {
  folds: new Map<string, Fold>() as ReadonlyMap<string, Fold>,
  layoutNodes: [] as readonly MapNode[],
  layoutPositions: new Map() as ReadonlyMap<string, { x: number; y: number }>,
  layoutEdges: [] as readonly ViewEdge[],
  /** 1 is full size. */
  mapZoom: 1,
}

export const mapToolbarState = {
  chapter: null as Chapter | null,
  toolMore: false,
  legendOpen: false,
}

/** The change overview, and the Agent tab in its place. */
export const paneState = {
  agentTab: false,
  agentMenu: false,
  agentMore: false,
  /** The tab was opened just now and is yet to be scrolled. */
  agentOpened: false,
  readAll: false,
  homeAllNew: false,
  readsOpen: false,
  /** Tables whose places are shown. */
  expandedWrites: new Set<string>(),
  /** What the person unfolded, and folded of what starts open. */
  openSections: new Set<string>(),
  closedSections: new Set<string>(),
}

export const shotsState = { agentShots: false }

export const issuesState = {
  issueSel: null as string | null,
  issuesMore: false,
  showDismissed: false,
  homeFilter: null as 'comments' | null,
  /** The open count of the Reaches strip. */
  reachPop: null as string | null,
  /** The file in the Code tab, when it isn't the selected node's own. */
  codeFile: null as string | null,
  /** Cards open under their lines: the issue's key, "@" and the line. */
  openIssueCards: new Set<string>(),
}

/** A definition that is looked at in the diff's place. */
export interface PeekEntry {
  file: string
  line: number
  name: string
  others: { file: string; line: number }[]
  /** Where pane and diff were scrolled to before. */
  ret: { y: number; dy: number; dx: number }
}

/** The Flow tab as a tree. */
export const flowTree = flag('quillmap-flowtree', false)

export const nodeDetailState = {
  /** The one opened last is on top. */
  peek: [] as PeekEntry[],
  flowQuiet: false,
  flowReads: false,
  flowFrom: false,
  /** Whom the composer sends to, and the menu to choose from. */
  sendTo: '',
  toMenu: false,
}

export const panelFlags = {
  nodeMenu: false,
  /** The pane had the focus when it was drawn last. */
  panelFocused: false,
  /** Until then a drawing may bring the focus into the pane. */
  panelHoldUntil: 0,
}

/** By file path, except where it says otherwise. */
export const diffState = {
  /** Numbers of the lines that were opened around the hunks. */
  shownLines: new Map<string, Set<number>>(),
  /** The row under the cursor, by its `data-ck`. */
  diffCursors: new Map<string, string>(),
  /** Deleted files that are shown whole. */
  shownDeletedFiles: new Set<string>(),
  /** What changed since a file was viewed, by change id, path and hash, joined by "|"; null while it is loaded. */
  sinceCache: new Map<string, DiffHunk[] | null>(),
  sinceMode: new Map<string, 'since' | 'whole'>(),
}

export const whyState = { lineSel: null as LineSelection | null }

/** Conversations, by the ids of their comments. */
export const threadsState = {
  /** The one with the open reply box. */
  replying: null as string | null,
  /** The one with the open menu, and the one whose deletion is being confirmed. */
  cardMenu: null as string | null,
  confirmDelete: null as string | null,
  openedThreads: new Set<string>(),
}
