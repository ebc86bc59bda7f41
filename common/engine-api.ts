import type { WakeableKind } from './agent-kinds.ts'
import type { AccountStatus } from './records/account.ts'
import type { AgentEvent, AgentEventReply } from './records/agent-events.ts'
import type { AgentKind } from './records/agents.ts'
import type { AiOffState, LocalServer } from './records/ai.ts'
import type { Analysis, DefinitionHit } from './records/analysis.ts'
import type { Atlas } from './records/atlas.ts'
import type {
  AnnotateReplies,
  AnnotateRequest,
  BrowserInfo,
  BrowserInput,
  BrowserStatus,
  ViewSize,
} from './records/browser.ts'
import type { AddedComment, Comment, CommentRequest } from './records/comments.ts'
import type { DiffHunk } from './records/diff.ts'
import type { ExplainReply, ImpactsReply, WhyReply } from './records/explanations.ts'
import type { FeedbackReport } from './records/feedback.ts'
import type { PageInfo, PageNote } from './records/page-notes.ts'
import type { RiskMarkRequest, RisksReply, WalkRisksReply } from './records/risks.ts'
import type { EngineConfig, LocalModel } from './records/settings.ts'
import type { HookPreview, OfferedRepo, SetupInfo } from './records/setup.ts'
import type { ShareLink, SharePayload } from './records/shares.ts'
import type { StoryReply } from './records/story.ts'
import type {
  CommentWalkReply,
  CommentWalksReply,
  WalkEdit,
  WalkEditReply,
  WalkPlanReply,
  WalkthroughReply,
} from './records/walkthrough.ts'
import type { ArchiveEntry, BaseOption, ChangesReply, MainUpdate, WorkItem } from './records/work.ts'

/** Selects a change by its id. */
interface OfChange {
  s: string
}

interface Done {
  ok: true
}

/** Reads an AI text. `go` writes a missing one, `force` replaces an existing one. */
interface OfText extends OfChange {
  go?: boolean
  force?: boolean
}

/** A part of a walkthrough plan, by its index. */
interface OfPart extends OfText {
  part?: number
}

interface Lines {
  lines: string[]
}

/** Sent along with all marks of a page, of which other pages may have changed some in the meantime. */
interface MarksSource {
  /** The ids, paths or keys whose marks are new or removed. By default, the engine replaces all marks. */
  changed?: readonly string[]
  /** The id that the page has chosen for itself. */
  page?: string
}

/** A `ViewSize` in a URL. */
type ViewQuery = Partial<Record<keyof ViewSize, string | number>>

/** The preferences to change. */
type PreferencesRequest = { ai?: boolean; usage?: boolean; editor?: string } & EngineConfig['prefs']

/** Something other than JSON: a file, a text or a stream. */
export interface RawReply {
  raw: true
}

/**
 * The engine's addresses below `/api/`, with what is sent in the URL and in the body, and the reply. Instead of it, any
 * reply can be an error: an object whose `error` is a sentence for the user.
 */
export interface EngineApi {
  // The list of changes, and the user's marks.
  'GET /api/sessions': { reply: ChangesReply }
  /** Replies after a new check of all worktrees. */
  'GET /api/sessions/checked': { reply: { sessions: WorkItem[] } }
  'GET /api/events': { query: { page: string; desktop?: boolean }; reply: RawReply }
  'POST /api/archive': { body: { archived: Record<string, ArchiveEntry> } & MarksSource; reply: Done }
  'POST /api/added-work': { body: { ids: readonly string[]; on: boolean }; reply: Done }
  'POST /api/viewed': { body: { session: string; files: Record<string, string> } & MarksSource; reply: Done }
  'POST /api/dismissed': { body: { session: string; keys: readonly string[] } & MarksSource; reply: Done }
  'POST /api/update-main': { reply: { repos: MainUpdate[] } }
  /** An agent has worked in a folder. The reply has the id of its change. */
  'POST /api/notify': {
    query?: { agent?: string }
    body: { cwd?: string; agent?: string | null }
    reply: Done & { session: string | null }
  }

  // The open change and its code.
  'GET /api/analysis': { query: OfChange & { page: string }; reply: Analysis }
  /** Analyzes the change before others. */
  'POST /api/analysis': { query: OfChange & { page: string }; reply: Done }
  'POST /api/analysis/retry': { query: OfChange; reply: Done }
  'GET /api/base-options': { query: OfChange; reply: { options: BaseOption[]; picked: boolean } }
  'POST /api/base': { query: OfChange; body: { ref: string | null }; reply: Done }
  /** A file's changes since the user viewed it; null if it wasn't viewed. */
  'GET /api/since': { query: OfChange & { path: string }; reply: { hunks: DiffHunk[] | null; at?: string } }
  'GET /api/definition': {
    query: OfChange & { path: string; text: string; name?: string; module?: string }
    reply: { definition: DefinitionHit | null }
  }
  /** A file of the change. */
  'GET /api/file': { query: OfChange & { path: string }; reply: Lines & { path: string } }
  /** Any file of the worktree. */
  'GET /api/source': { query: OfChange & { path: string }; reply: Lines & { path: string } }
  /** Opens a file in the user's editor, or the worktree if `file` is empty. */
  'POST /api/open': { query: OfChange; body: { file?: string; line?: number }; reply: Done & { editor: string } }
  /** The files that an agent means with these paths; null for those that don't exist. */
  'POST /api/refs': {
    query: OfChange
    body: { paths: readonly string[] }
    reply: { paths: Record<string, string | null> }
  }

  // Comments, and the agents that get them.
  'GET /api/comments': { query: OfChange; reply: Comment[] }
  'POST /api/comments': { query: OfChange; body: CommentRequest; reply: AddedComment }
  'POST /api/comments/seen': { query: OfChange; body: { ids: readonly string[] }; reply: { seen: number } }
  'POST /api/comments/send': { query: OfChange & { to: string }; reply: Done & { count: number } }
  'POST /api/comments/:id': {
    query: OfChange & { id: string }
    body: { status?: Comment['status']; seen?: boolean; urgent?: boolean }
    reply: Comment
  }
  'DELETE /api/comments/:id': { query: OfChange & { id: string }; reply: Done }
  'POST /api/comments/:id/dismiss': { query: OfChange & { id: string }; body: { on: boolean }; reply: Comment }
  'POST /api/comments/:id/answer': {
    query: OfChange & { id: string }
    body: { answers: readonly string[] }
    reply: Comment
  }
  'POST /api/comments/:id/reply': { query: OfChange & { id: string }; body: { text: string }; reply: Comment }
  'GET /api/prompt': { query: OfChange; reply: RawReply }
  'POST /api/agent/start': { query: OfChange; body: { kind: WakeableKind }; reply: Done & { count: number } }
  'POST /api/dispatch': { query: OfChange; reply: Done }
  'POST /api/agent-event': { body: AgentEvent; reply: AgentEventReply }
  'GET /api/assets/:name': { query: { name: string }; reply: RawReply }
  'POST /api/assets/open': { body: { name: string }; reply: Done }

  // AI texts about a change.
  'GET /api/story': { query: OfChange & { retry?: boolean; force?: boolean }; reply: StoryReply | AiOffState }
  'GET /api/explain': { query: OfText & { file?: string }; reply: ExplainReply | AiOffState }
  'GET /api/why': {
    query: OfText & { file: string; from: number; to: number; brief?: boolean; on?: 'step' }
    reply: WhyReply | AiOffState
  }
  'GET /api/impacts': { query: OfChange; reply: ImpactsReply }
  'GET /api/walk-plan': { query: OfText; reply: WalkPlanReply | AiOffState }
  'GET /api/walkthrough': { query: OfPart; reply: WalkthroughReply | AiOffState }
  'POST /api/walkthrough/edit': { query: OfChange; body: WalkEdit; reply: WalkEditReply }
  'GET /api/comment-walk': { query: OfText & { id: string; at: string }; reply: CommentWalkReply | AiOffState }
  'GET /api/comment-walks': { query: OfChange; reply: CommentWalksReply }
  'GET /api/risks': { query: OfText; reply: RisksReply | AiOffState }
  'GET /api/walk-risks': { query: OfPart; reply: WalkRisksReply | AiOffState }
  'POST /api/risk-mark': { query: OfChange; body: RiskMarkRequest; reply: Done }
  'POST /api/dev/compare-models': { query: OfChange; body: { models: readonly string[] }; reply: object }

  // Reviews of a colleague's branch or pull request.
  'POST /api/review': { body: { ref: string; repo?: string }; reply: Done }
  'POST /api/review/cancel': { body: { ref: string }; reply: Done }
  'POST /api/review/refresh': { query: OfChange; reply: Done }
  'POST /api/review/remove': { query: OfChange; reply: Done }

  // Watched repositories.
  'GET /api/found': { reply: { found: OfferedRepo[] } }
  'GET /api/atlas': { query: { repo?: string }; reply: Atlas }
  'GET /api/repo-source': { query: { repo?: string; path: string }; reply: Lines }
  'POST /api/profile': { body: { repo?: string }; reply: Done & { file: string } }
  'POST /api/rescan': { body: { repo?: string }; reply: Done }
  'POST /api/repos': { body: { path: string }; reply: { repo: string; name: string; already: boolean } }
  'POST /api/repos/remove': { body: { repo: string }; reply: Done }
  'POST /api/open-repo': { body: { repo: string }; reply: Done & { editor: string } }

  // The agents' browser.
  'GET /api/browser': { query: OfChange; reply: BrowserInfo }
  'GET /api/browser/preview': { query: { kind: AgentKind }; reply: HookPreview }
  'GET /api/browser/prompt': { query: { kind: AgentKind }; reply: { prompt: string } }
  'POST /api/browser/start': { reply: { status: BrowserStatus } }
  'POST /api/browser/stop': { reply: Done }
  'POST /api/browser/install': { reply: Done }
  'POST /api/browser/connect': {
    body: { kind: AgentKind; remove?: boolean }
    reply: Done & { connected: Record<AgentKind, boolean> }
  }
  'POST /api/browser/new': { query: OfChange; body: { url?: string }; reply: { id: string } }
  'POST /api/browser/move': { query: OfChange; body: { tab: string }; reply: Done }
  'POST /api/browser/close': { query: OfChange; body: { tab: string }; reply: Done }
  'GET /api/browser/stream': { query: OfChange & { tab: string } & ViewQuery; reply: RawReply }
  'POST /api/browser/input': { query: OfChange; body: BrowserInput; reply: { ok?: true; text?: string } }
  'POST /api/browser/annotate': {
    query: OfChange
    body: AnnotateRequest
    reply: AnnotateReplies[keyof AnnotateReplies]
  }
  'GET /api/notes': { query: OfChange; reply: readonly PageNote[] }
  'POST /api/notes': { query: OfChange; body: { text: string; page: PageInfo; crop?: string }; reply: PageNote }
  'POST /api/notes/send': { query: OfChange; body: { to?: string }; reply: Done & { count: number } }
  'POST /api/notes/:id': { query: OfChange & { id: string }; body: { text: string }; reply: PageNote }
  'DELETE /api/notes/:id': { query: OfChange & { id: string }; reply: Done }

  // Setup and settings.
  'GET /api/setup': { reply: SetupInfo }
  'GET /api/setup/prompt': {
    query: Record<'hooks' | 'browser' | 'found', readonly AgentKind[]>
    reply: { prompt: string }
  }
  'GET /api/hooks/prompt': { query: { kind: AgentKind }; reply: { prompt: string } }
  'GET /api/hooks/preview': { query: { kind: AgentKind }; reply: HookPreview }
  'POST /api/hooks': { body: { kind: AgentKind; remove?: boolean }; reply: { file: string } }
  'POST /api/settings': { body: PreferencesRequest; reply: Done }
  'GET /api/ai/local': { query?: { custom?: string }; reply: { servers: LocalServer[] } }
  'POST /api/ai': { body: { provider: 'hosted' } | LocalModel; reply: Done & { ms?: number } }

  // The account.
  'POST /api/usage': { body: { event: string; props?: object }; reply: { ok: boolean } }
  'GET /api/account': { reply: AccountStatus }
  'GET /api/account/shares': { reply: { shares: Record<string, ShareLink> } }
  'POST /api/account/code': {
    body: { email: string; mode: 'login' | 'signup'; firstName: string; lastName: string }
    reply: Done
  }
  'POST /api/account/verify': { body: { email: string; code: string }; reply: AccountStatus }
  'POST /api/account/signout': { reply: Done }
  /** `hidden` is the number of files that were left out because they may contain secrets. */
  'POST /api/account/share': {
    body: { walk: string; walkthrough: SharePayload }
    reply: { share: ShareLink; hidden: number }
  }
  'POST /api/account/unshare': { body: { walk: string }; reply: Done }
  'POST /api/account/feedback': { body: FeedbackReport; reply: Record<string, unknown> }
}

export type Address = keyof EngineApi

type Member<A extends Address, Name extends string> = EngineApi[A] extends { [K in Name]?: infer Value }
  ? NonNullable<Value>
  : object
export type QueryOf<A extends Address> = Member<A, 'query'>
export type BodyOf<A extends Address> = Member<A, 'body'>
export type ReplyOf<A extends Address> = EngineApi[A]['reply']

/** The path and query of an address. Its type tells request functions what to send and what comes back. */
export type EngineUrl<A extends Address> = string & { readonly address: A }

type Value = string | number | boolean | readonly string[] | undefined

/** Sends flags as "1", but only if they are true, and lists with commas. */
export function engineUrl<A extends Address>(
  address: A,
  ...[query]: object extends QueryOf<A> ? [query?: QueryOf<A>] : [query: QueryOf<A>]
): EngineUrl<A> {
  let path = address.slice(address.indexOf(' ') + 1)
  const params: string[] = []
  for (const [name, value] of Object.entries<Value>({ ...query })) {
    if (value === undefined || value === false) continue
    const texts = Array.isArray(value) ? value : [value === true ? '1' : value]
    const text = texts.map(encodeURIComponent).join()
    if (path.includes(`:${name}`)) path = path.replace(`:${name}`, text)
    else params.push(`${name}=${text}`)
  }
  return `${path}${params.length > 0 ? '?' : ''}${params.join('&')}` as EngineUrl<A>
}
