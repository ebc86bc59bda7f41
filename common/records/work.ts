import type { AgentKind, AgentSession } from './agents.ts'
import type { StoryWaiting } from './ai.ts'
import type { AnalysisProgress, AnalysisSummary } from './analysis.ts'
import type { PendingReview, ReviewInfo } from './reviews.ts'
import type { RiskCounts } from './risks.ts'

/** The pull request of a branch, as the code host reports it. */
export interface PrInfo {
  number: number
  title: string
  url: string
  state: 'OPEN' | 'MERGED' | 'CLOSED' | (string & {})
  draft: boolean
  /** When it was merged or closed, in milliseconds. */
  closedAt?: number
  /** The branch it merges into. */
  base?: string
  /** The person is among its requested reviewers. */
  reviewRequested?: true
}

/** One base that the person may compare a change with. */
export interface BaseOption {
  ref: string
  /** What the page shows: origin's branches go by their plain name, except its main branch. */
  label: string
  /** Commits of the worktree after this base. */
  ahead: number
}

/** What updating one repository's main branch from its origin did. */
export interface MainUpdate {
  /** The repository's folder name. */
  repo: string
  branch: string
  /** Short commit ids of the main branch before and after; `from` is empty when there was none. */
  from: string
  to: string
  error?: string
}

/** Files edited since the latest analysis, which the next one brings in. */
export interface PendingEdits {
  state: 'queued' | 'running'
  /** When the edits began to wait, in milliseconds. */
  since: number
  /** When a running analysis picked them up. */
  startedAt?: number
  /** Sorted paths. */
  files: string[]
}

/** One change as the work tracker lists it: a worktree with work in it. */
export interface ChangeInfo {
  /** The session id: names the change everywhere. */
  id: string
  /** The first 7 characters of HEAD's commit id. */
  head: string
  /** The repository's folder name; `repoPath` is the folder. */
  repo: string
  repoPath: string
  path: string
  /** "(detached)" without one; a review's label for a review checkout. */
  branch: string
  onMain: boolean
  /** Who did the work, when that is known. */
  agent: string | null
  /** Uncommitted files. */
  changed: number
  /** Commits after the base, and commits of the target that HEAD lacks. */
  ahead: number
  behind: number
  /** The unmerged branch this work sits on, or a picked or pull-request base other than main. */
  stackedOn?: string
  /** The branch the work is shown as ahead of and behind. */
  target: string
  basePicked: boolean
  pr: PrInfo | null
  /** When it last turned active; orders the list. */
  startedAt: number
  /** When the latest analysis landed. */
  lastChange?: number
  /** The latest of its own commits and edited files. */
  touchedAt?: number
  /** The subject of its first own commit. */
  subject?: string
  /** Differs after every commit or edit of the work itself, and stays when only main moves. */
  workKey: string
  /** Grows by one with each analysis; 0 before the first. */
  version: number
  /** Names the change once it is analysed: the worktree's next one goes by the same `id`, and has another name. */
  change?: string
  /** Only while a first analysis runs. */
  progress?: AnalysisProgress
  pending?: PendingEdits
  /** Why the latest analysis failed. */
  analysisError?: string
  summary: AnalysisSummary | null
  review?: ReviewInfo
  /** Recent conversations, newest first; a `WorkItem` has only those that comments can be sent to. */
  agents: AgentSession[]
  /** Listed, but read only when it changes or is asked for. */
  older?: true
}

/** One change as the page and the desktop app see it. */
export interface WorkItem extends ChangeInfo {
  /** Open risks that the reviewer has not marked. */
  risks?: RiskCounts
  openComments: number
  /** Agents' questions that wait for the reviewer. */
  openAsks: number
  newAnswers: number
  /** Every comment with a new answer is resolved. */
  newAnswersResolved: boolean
  storyWaiting?: StoryWaiting
  storyWriting?: true
  /** Its waiting comments are not sent by themselves. */
  sendHeld?: true
}

/** A change the reviewer put away, as it stood then: another `sig` or `key` brings it back. */
export interface ArchiveEntry {
  /** In milliseconds. */
  at: number
  /** Its counts of files, lines and commits as the page joins them; null before the first analysis. */
  sig: string | null
  branch: string
  /** The work key. */
  key?: string
}

/** The answer of `/api/sessions`. */
export interface ChangesReply {
  sessions: WorkItem[]
  /** Folders of the watched repositories. */
  repos: string[]
  /** By session id, like `dismissed` and `viewed`. */
  archived: Record<string, ArchiveEntry>
  /** Keys of dismissed issues. */
  dismissed: Record<string, string[]>
  /** File path to the hash the page gave when the file was marked viewed. */
  viewed: Record<string, Record<string, string>>
  /** Review checkouts under way, oldest first. */
  pending: PendingReview[]
  /** Which agents have our hooks in their settings. */
  hooks: Record<AgentKind, boolean>
  /** A watched repository has no profile, and its atlas suggests one. */
  profileSuggested: boolean
  /** Why a watched repository can't be read, in a sentence. */
  trouble?: string
  /** The engine has just started, and not seen every worktree yet: changes may be missing. */
  looking?: true
}
