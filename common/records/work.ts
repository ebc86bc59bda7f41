import type { AgentKind, AgentSession } from './agents.ts'
import type { StoryWaiting } from './ai.ts'
import type { AnalysisProgress, AnalysisSummary } from './analysis.ts'
import type { PendingReview, ReviewInfo } from './reviews.ts'
import type { RiskCounts } from './risks.ts'

/** A branch's pull request, as reported by the code host. */
export interface PrInfo {
  number: number
  title: string
  url: string
  state: 'OPEN' | 'MERGED' | 'CLOSED' | (string & {})
  draft: boolean
  /** When it was merged or closed, in milliseconds. */
  closedAt?: number
  /** The target branch. */
  base?: string
  /** The user is a requested reviewer. */
  reviewRequested?: true
}

/** A base that the user can choose for a change. */
export interface BaseOption {
  ref: string
  /** The name on the page: branches of origin have no "origin/" prefix, except its main branch. */
  label: string
  /** The number of commits in the worktree after this base. */
  ahead: number
}

/** The result of updating a repository's main branch from its origin. */
export interface MainUpdate {
  /** The repository's folder name. */
  repo: string
  branch: string
  /** Short commit ids of the main branch before and after. `from` is empty if the branch is new. */
  from: string
  to: string
  error?: string
}

/** Files edited since the latest analysis. The next one will include them. */
export interface PendingEdits {
  state: 'queued' | 'running'
  /** When the first of these edits was found, in milliseconds. */
  since: number
  /** When the running analysis started. */
  startedAt?: number
  /** Sorted paths. */
  files: string[]
}

/** A change in the tracker's list. */
export interface ChangeInfo {
  id: string
  /** The first 7 characters of HEAD's commit id. */
  head: string
  /** The repository's folder name; `repoPath` is the full path. */
  repo: string
  repoPath: string
  path: string
  /** "(detached)" without a branch; the label of the `ReviewInfo` in a review checkout. */
  branch: string
  onMain: boolean
  /** The agent that made the change, if known. */
  agent: string | null
  /** The number of uncommitted files. */
  changed: number
  /** Commits after the base, and commits of `target` that HEAD lacks. */
  ahead: number
  behind: number
  /**
   * The unmerged branch that the change builds on, or a base other than main that the user or the pull request has set.
   */
  stackedOn?: string
  /** The branch that `ahead` and `behind` refer to on the page. */
  target: string
  basePicked: boolean
  pr: PrInfo | null
  /** When the change last appeared, in milliseconds. The list is sorted by it. */
  startedAt: number
  /** When the latest analysis finished. */
  lastChange?: number
  /** The time of its latest commit or edit. */
  touchedAt?: number
  /** The subject of its first commit. */
  subject?: string
  /** Changes with every commit or edit of the work itself, but not if only main moves. */
  workKey: string
  /** The number of analyses so far. */
  version: number
  /** The change name, set after the first analysis. Successive changes in a worktree share `id`, but not this name. */
  change?: string
  /** Only set during the first analysis. */
  progress?: AnalysisProgress
  pending?: PendingEdits
  analysisError?: string
  summary: AnalysisSummary | null
  review?: ReviewInfo
  /** Recent agents. The first one gets the comments. A `WorkItem` only has those that can receive any. */
  agents: AgentSession[]
  /** Old or archived. Analyzed only when the user opens it or it is edited. */
  older?: true
}

/** A change as the page and the desktop app list it. */
export interface WorkItem extends ChangeInfo {
  risks?: RiskCounts
  openComments: number
  /** Agents' questions that the user hasn't answered. */
  openAsks: number
  newAnswers: number
  /** All comments with new answers are resolved. */
  newAnswersResolved: boolean
  /** The path of its comment file, if the comments in it are lost. */
  damagedComments?: string
  storyWaiting?: StoryWaiting
  storyWriting?: true
  /** Its waiting comments aren't sent automatically. */
  sendHeld?: true
  /** Why the last attempt to send them has failed, in a sentence. */
  sendFailure?: string
}

/** An archived change. It returns to the list once its `sig` or `key` differs. */
export interface ArchiveEntry {
  /** In milliseconds. */
  at: number
  /** The numbers of files, lines and commits, joined by the page. Null before the first analysis. */
  sig: string | null
  branch: string
  /** The `workKey` of the change. */
  key?: string
}

/** The reply of `/api/sessions`. */
export interface ChangesReply {
  sessions: WorkItem[]
  /** Folders of the watched repositories. */
  repos: string[]
  /** By change id, like `dismissed` and `viewed`. */
  archived: Record<string, ArchiveEntry>
  /** Keys of dismissed issues. */
  dismissed: Record<string, string[]>
  /** For each path, the hash that the page computed when the user marked the file as viewed. */
  viewed: Record<string, Record<string, string>>
  /** Running review checkouts, oldest first. */
  pending: PendingReview[]
  /** Which agents have our hooks in their settings. */
  hooks: Record<AgentKind, boolean>
  /** A watched repository has no profile, but its atlas suggests one. */
  profileSuggested: boolean
  /** Why a watched repository can't be read, in a sentence. */
  trouble?: string
  /** The engine has just started and hasn't checked all worktrees, so changes may be missing. */
  looking?: true
}
