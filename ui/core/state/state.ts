import type { AgentRunEvent } from '../../../common/records/agent-events.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { Comment, CommentTarget } from '../../../common/records/comments.ts'
import type { DesktopBridge } from '../../../common/records/desktop.ts'
import type { PendingReview } from '../../../common/records/reviews.ts'
import type { SavedPage } from '../../../common/records/saved-page.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import type { ArchiveEntry, WorkItem } from '../../../common/records/work.ts'
import { perChange } from './per-change.ts'

const page = globalThis as { __QUILLMAP__?: SavedPage; quillmapDesktop?: DesktopBridge; location?: Location }

/** What a saved page carries in place of an engine. */
export const exportData = page.__QUILLMAP__
/** The page was saved to a file: there is no engine to ask. */
export const exportedPage = exportData !== undefined
/** What a saved page knows of the project's code. */
export const savedAtlas = exportData && 'workspace' in exportData ? exportData.atlas : null
/** There is something to show on the Codebase page, or an engine to ask. */
export const hasCodebase = !exportedPage || savedAtlas !== null
/** The page shows every view with made-up data, for those who work on it. */
export const fixturesMode = !exportedPage && new URLSearchParams(page.location?.search).has('fixtures')
/** The desktop app around the page; none in a browser. */
export const desktop = page.quillmapDesktop

/** Waits for the person to be signed in. */
export interface AccountGate {
  /** Done when the person was found signed in for the first time. */
  ready: Promise<void>
  /** Asks again, and shows the sign-in sheet when nobody is. */
  check(): void
  /** Whether anybody can sign in at all. */
  isRequired(): boolean
}

/** The popover in which the person writes to the makers. */
export interface Feedback {
  toggle(origin: string): void
  /** Opens it as soon as the click is over that asked for it. */
  open(origin: string): void
  isOpen(): boolean
  /** Points it out, once in its life. */
  hint(): void
}

/** The pane's tab for the selected node. */
export type PanelTab = 'flow' | 'code' | 'usages' | 'schema'

/** What the page shows. */
export const pageState = Object.assign(
  perChange(() => ({
    /** Where a new comment goes. */
    target: null as CommentTarget | null,
    /** Ids of the selected nodes, from the outermost to `sel`. */
    path: [] as string[],
    sel: null as string | null,
    /** Nodes lit under the pointer. */
    hoverChain: null as string[] | null,
    /** The changed file that was marked viewed when it was selected. */
    autoViewedSel: null as string | null,
  })),
  {
    /** The whole list of changes, in the engine's order. */
    sessions: [] as WorkItem[],
    /** The open change's id, or "atlas" for the Codebase page. */
    cur: null as string | null,
    /** What is known of the chosen project's code. */
    atlas: null as Atlas | null,
    /** The open change's. */
    comments: [] as Comment[],
    tab: 'flow' as PanelTab,
    /** The analysis on screen, and the change that it is of. */
    A: null as Analysis | null,
    shown: null as string | null,
    /** The last agent event of the open change. */
    agentState: null as AgentRunEvent | null,
    /** Both exist on a live page alone. */
    feedback: null as Feedback | null,
    accountGate: null as AccountGate | null,
  },
)

/** The last analysis and comments loaded for each change, and its last agent event. */
export const analysisCache = new Map<string, Analysis>()
export const commentsCache = new Map<string, Comment[]>()
export const agentStates = new Map<string, AgentRunEvent>()

/** The changes that the person put away. */
export const archivedChanges = new Map<string, ArchiveEntry>()

/** What the last list of changes said beside the changes; the first two by change id. */
export const marks = {
  /** File path to the hash that the file had when it was marked viewed. */
  viewed: {} as Record<string, Record<string, string>>,
  /** Keys of dismissed issues. */
  dismissed: {} as Record<string, string[]>,
  /** Which agents have our hooks. */
  hooks: {} as Partial<Record<AgentKind, boolean>>,
  profileSuggested: false,
  /** Why a watched project can't be read. */
  trouble: undefined as string | undefined,
}

/** The Changes list, and what lies around it. */
export const listFlags = {
  /** The engine hasn't looked at every worktree yet, so that changes may be missing. */
  looking: true,
  /** Folders of the watched projects. */
  repoList: [] as string[],
  /** Review checkouts under way, by label. */
  pendingReviews: new Map<string, PendingReview>(),
  /** Why others failed, by label, until the person has dismissed that. */
  failedReviews: new Map<string, string>(),
  /** The row under the keyboard's cursor. */
  listCursor: null as string | null,
  /** The projects' main branches are being brought up to date. */
  fetchingMain: false,
  /** When the page began to learn what is old news, and whether it may notify by now. */
  notesFrom: Date.now(),
  notesOn: false,
  /** The number last sent to the dock. */
  lastBadge: -1,
}

export const treeFlags = Object.assign(
  perChange(() => ({
    /** Open folders; null: not yet decided for this change. */
    treeOpenDirs: null as Set<string> | null,
    /** Folders that were in the tree before. */
    treeKnownDirs: new Set<string>(),
    /** A file's path, or "dir:" and a folder's. */
    treeCursor: null as string | null,
    /** The file under the pointer. */
    treeHoverFile: null as string | null,
  })),
  { treeW: 0 },
)

export const layoutState = {
  /** The comment composer is open. */
  composing: false,
}

/** The chosen project's folder; empty when none was chosen. */
export const projectState = { project: '' }

export type Theme = 'system' | 'dark' | 'light'

export const themeState = { theme: 'system' as Theme }

export const prefsState = {
  prefs: { notifications: true, badge: true, editor: 'auto', usage: true } as SetupInfo['prefs'],
}

/** The next place takes the last one's stead in the history. */
export const historyState = { replaceNextVisit: false }

/** The text of the pane's find bar. */
export const findState = { findText: '' }

export const codebaseState = {
  /** A table that the Codebase page scrolls to when it is drawn next. */
  atlasFocus: '',
  /** The engine was asked for what is known of the project's code, which may take a scan. */
  loading: false,
  /** Why it has nothing to tell, in a sentence; empty when it has, or when there is no project. */
  error: '',
}

/** A comment of the open change. */
export const commentById = (id: string | undefined): Comment | undefined =>
  pageState.comments.find((comment) => comment.id === id)
