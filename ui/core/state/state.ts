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

/** The data embedded in a saved page. */
export const exportData = page.__QUILLMAP__
/** Whether this is a saved page, which has no engine. */
export const exportedPage = exportData !== undefined
export const savedAtlas = exportData && 'workspace' in exportData ? exportData.atlas : null
/** Whether there is a Codebase page. */
export const hasCodebase = !exportedPage || savedAtlas !== null
/** Whether to show all views with sample data, for development. */
export const fixturesMode = !exportedPage && new URLSearchParams(page.location?.search).has('fixtures')
/** The API of the desktop app. Undefined in a browser. */
export const desktop = page.quillmapDesktop

export interface AccountGate {
  /** Resolves when the user is signed in. */
  ready: Promise<void>
  /** Checks again, and opens the sign-in sheet if needed. */
  check(): void
  /** Whether this installation has accounts. */
  isRequired(): boolean
}

/** The feedback popover. */
export interface Feedback {
  toggle(origin: string): void
  /** Opens the popover after the current click, which would close it. */
  open(origin: string): void
  isOpen(): boolean
  /** Shows a toast about it, once per browser. */
  hint(): void
}

/** The selected node's tab in the pane. */
export type PanelTab = 'flow' | 'code' | 'usages' | 'schema'

export const pageState = Object.assign(
  perChange(() => ({
    /** Where a new comment is added. */
    target: null as CommentTarget | null,
    /** Ids of the selected nodes, the innermost one (`selectedId`) last. */
    selectedPath: [] as string[],
    selectedId: null as string | null,
    /** Nodes highlighted on hover. */
    hoverChain: null as string[] | null,
    /** The node whose file was marked as viewed when it was selected. */
    autoViewedSel: null as string | null,
  })),
  {
    /** All changes, in the engine's order. */
    changes: [] as WorkItem[],
    /** The id of the open change, or "atlas" for the Codebase page. */
    openId: null as string | null,
    /** The atlas of the current project. */
    atlas: null as Atlas | null,
    /** Comments of the open change. */
    comments: [] as Comment[],
    tab: 'flow' as PanelTab,
    /** The analysis on screen, and the id of its change. */
    analysis: null as Analysis | null,
    analysisOf: null as string | null,
    /** The last agent event of the open change. */
    agentState: null as AgentRunEvent | null,
    /** Not available in saved pages. */
    feedback: null as Feedback | null,
    accountGate: null as AccountGate | null,
  },
)

/** The latest data of each change, by id. */
export const analysisCache = new Map<string, Analysis>()
export const commentsCache = new Map<string, Comment[]>()
export const agentStates = new Map<string, AgentRunEvent>()

/** By change id. */
export const archivedChanges = new Map<string, ArchiveEntry>()

/** Marks and settings from the last list of changes. */
export const marks = {
  /** Hashes of viewed files, by change id and path. A different hash means that the file was edited since. */
  viewed: {} as Record<string, Record<string, string>>,
  /** Keys of dismissed issues, by change id. */
  dismissed: {} as Record<string, string[]>,
  /** Agents that are connected. */
  hooks: {} as Partial<Record<AgentKind, boolean>>,
  profileSuggested: false,
  /** Why a project can't be read. */
  trouble: undefined as string | undefined,
}

/** State of the list of changes. */
export const listFlags = {
  /** The engine is still checking worktrees, so changes may be missing. */
  looking: true,
  /** Folders of the watched projects. */
  repoList: [] as string[],
  /** Review checkouts in progress, by label. */
  pendingReviews: new Map<string, PendingReview>(),
  /** Error messages of failed checkouts, by label, until they are dismissed. */
  failedReviews: new Map<string, string>(),
  /** Ids of changes and folders of projects that the user is removing. That they disappear is no news. */
  removing: new Set<string>(),
  /** The selected row. */
  listCursor: null as string | null,
  /** The main branches are being updated. */
  fetchingMain: false,
  /** Notifications stay off for a while after `notesFrom`, until the existing changes are known. */
  notesFrom: Date.now(),
  notesOn: false,
  /** The badge number last sent to the desktop app. */
  lastBadge: -1,
}

export const treeFlags = Object.assign(
  perChange(() => ({
    /** Open folders. Null until the change is first shown. */
    treeOpenDirs: null as Set<string> | null,
    /** Folders that the tree has already shown. */
    treeKnownDirs: new Set<string>(),
    /** A file's path, or "dir:" and the path of a folder. */
    treeCursor: null as string | null,
    /** The file under the pointer. */
    treeHoverFile: null as string | null,
  })),
  { treeW: 0 },
)

export const layoutState = {
  /** Whether the comment composer is open. */
  composing: false,
}

/** The folder of the chosen project, or ''. */
export const projectState = { project: '' }

export type Theme = 'system' | 'dark' | 'light'

export const themeState = { theme: 'system' as Theme }

export const prefsState = {
  prefs: { notifications: true, badge: true, editor: 'auto', usage: true } as SetupInfo['prefs'],
}

/** Whether the next visit replaces the current history entry. */
export const historyState = { replaceNextVisit: false }

/** The text in the find bar. */
export const findState = { findText: '' }

export const codebaseState = {
  /** The table that the Codebase page scrolls to on its next redraw. */
  atlasFocus: '',
  /** Whether the atlas is being fetched, which may include a scan. */
  loading: false,
  /** The error message of the last fetch, or ''. */
  error: '',
}

export const commentById = (id: string | undefined): Comment | undefined =>
  pageState.comments.find((comment) => comment.id === id)
