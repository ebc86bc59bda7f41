import type {
  AskSource,
  Comment,
  CommentRequest,
  CommentSource,
  CommentTarget,
  CommentTurn,
  Delivery,
  Image,
  Question,
  WorktreeState,
} from '../../common/records/comments.ts'

// Everything here takes comments as they are and gives new ones: the list that is read is shared, and frozen.

/** What the reviewer or the engine adds. */
export interface NewComment extends Pick<CommentRequest, 'text' | 'target' | 'to' | 'urgent'> {
  source?: CommentSource
}

/** What an agent shows unasked. */
export interface NewShare {
  text: string
  images?: Image[]
  target?: CommentTarget
  /** The agent's display name. */
  name?: string
  /** Now, when left out. */
  at?: string
}

/** What an agent asks. */
export interface NewAsk extends Pick<AskSource, 'questions' | 'via' | 'callId'> {
  name?: string
  at?: string
  /** The key of the session that asks. */
  to?: string
}

export interface CommentPatch {
  status?: Comment['status']
  /** An agent's word on what it did. */
  note?: string
  /** The reviewer, when left out. */
  by?: 'you' | 'agent'
  images?: Image[]
  seen?: boolean
  urgent?: boolean
}

export interface Reply extends Pick<CommentTurn, 'by' | 'text' | 'images'> {}

/** An agent's remark while it worked, with the comments named by each message it had been given in that turn, oldest first. */
export interface Remark {
  at: string
  text: string
  on: string[][]
}

const WHOLE_CHANGE = { label: 'This change' }
const MAX_PROGRESS = 40
const MAX_REMARK = 600

/** An agent's question that still waits for the reviewer. */
export function askWaiting({ source, turns = [], resolvedBy }: Comment): boolean {
  if (source?.kind !== 'ask' || source.answered || source.dismissed) return false
  return resolvedBy !== 'you' && !turns.some((turn) => turn.by === 'you')
}

/** The agent said something after `since` (ISO 8601), and after the reviewer last looked. */
export function unseen(comment: Comment, since: string): boolean {
  const last = lastAgentTurn(comment)
  return !!last && last.at > since && last.at > (comment.seenAt ?? '')
}

/** The next move is the reviewer's. */
export function agentSpokeLast({ turns }: Comment): boolean {
  return turns?.at(-1)?.by === 'agent'
}

/** The agent said something since the comment was last claimed for it. */
export function answered(comment: Comment): boolean {
  const last = lastAgentTurn(comment)
  return !!comment.delivered && !!last && last.at >= comment.delivered.at
}

/** When the reviewer last wrote on it, in milliseconds. */
export function lastAsked({ createdAt, turns = [] }: Comment): number {
  const times = turns.filter((turn) => turn.by === 'you').map((turn) => turn.at)
  return Math.max(...[createdAt, ...times].map((time) => Date.parse(time) || 0))
}

/** What kind of place it points at, for counting. */
export function placeOf({ source, target }: Comment): 'message' | 'line' | 'file' | 'map' | 'change' {
  if (source?.kind === 'message') return 'message'
  if (target.line) return 'line'
  if (target.file) return 'file'
  return target.nodeId ? 'map' : 'change'
}

/**
 * What is found in a list of comments. The timers ask for it in every worktree each second, so a list that is frozen is looked
 * through once.
 */
export function oncePerList<T>(find: (comments: readonly Comment[]) => T): (comments: readonly Comment[]) => T {
  const found = new WeakMap<readonly Comment[], { result: T }>()
  return (comments) => {
    const known = found.get(comments)
    if (known) return known.result
    const result = find(comments)
    if (Object.isFrozen(comments)) found.set(comments, { result })
    return result
  }
}

/** Not claimed yet. */
export const waiting = oncePerList((comments): readonly Comment[] =>
  comments.filter(({ status, delivered }) => status === 'open' && !delivered),
)

/** An answer to a question that Codex asked with its own tool, which has to reach it alone. */
export function answersCodex({ source }: Comment): boolean {
  return source?.kind === 'ask' && source.via === 'codex' && !!source.callId
}

/** The keys of the conversations that comments wait for, or that have yet to answer one. */
export const awaited = oncePerList(
  (comments): ReadonlySet<string> =>
    new Set(
      comments
        .filter((comment) => comment.status === 'open' && !answered(comment))
        .flatMap(({ to, delivered }) => delivered?.to ?? to ?? []),
    ),
)

export interface Portion {
  /** Answers to Codex's own questions go without the other comments. */
  asksAlone?: boolean
  /** What is for anybody stays, since another session is nearer to it. */
  addressedOnly?: boolean
}

/** What could be claimed for a session now, urgent comments first. */
export function waitingFor(
  comments: readonly Comment[],
  key: string,
  { asksAlone, addressedOnly }: Portion = {},
): Comment[] {
  const forIt = waiting(comments).filter(({ to }) => to === key || (!to && !addressedOnly))
  const answers = asksAlone ? forIt.filter(answersCodex) : []
  const next = answers.length > 0 ? answers : forIt
  return [...next.filter((comment) => comment.urgent), ...next.filter((comment) => !comment.urgent)]
}

/** The comment that a remark belongs on: the first one that was still open then, of the latest message that names any. */
export function progressTarget(comments: readonly Comment[], key: string, remark: Remark): Comment | undefined {
  const inHand = ({ delivered, source }: Comment) =>
    delivered?.to === key && source?.kind !== 'ask' && source?.kind !== 'share'
  for (const ids of remark.on.toReversed()) {
    const named = ids.flatMap((id) => comments.find((comment) => comment.id === id) ?? []).filter(inHand)
    if (named.length > 0) return named.find(({ resolvedAt }) => !resolvedAt || resolvedAt > remark.at)
  }
  return undefined
}

/** The reviewer's answers as one text. */
export function answerText(questions: readonly Question[], answers: readonly string[]): string {
  if (questions.length === 1) return (answers[0] ?? '').trim()
  return questions
    .map(({ header, text }, at) => `${header || text}: ${answers[at]?.trim() || '(no answer)'}`)
    .join('\n')
}

export function newComment(id: string, { text, target, to, source, urgent }: NewComment, now: string): Comment {
  if (!text.trim()) throw new Error('empty comment')
  return {
    id,
    text: text.trim(),
    target: target ?? {},
    status: 'open',
    createdAt: now,
    ...(to && { to }),
    ...(source && { source }),
    ...(urgent && { urgent }),
  }
}

export function newShare(id: string, share: NewShare, now: string): Comment {
  const text = share.text.trim()
  if (!text && !share.images?.length) throw new Error('nothing to share')
  return byAgent(id, text, { kind: 'share' }, { ...share, at: share.at ?? now })
}

export function newAsk(id: string, ask: NewAsk, now: string): Comment {
  const questions = ask.questions
    .map((question) => ({
      ...question,
      text: question.text.trim(),
      options: question.options.filter((option) => option.label.trim()),
    }))
    .filter((question) => question.text)
  if (questions.length === 0) throw new Error('no question to ask')
  const text = questions.map((question) => question.text).join('\n\n')
  const source: CommentSource = { kind: 'ask', questions, via: ask.via, ...(ask.callId && { callId: ask.callId }) }
  return { ...byAgent(id, text, source, { name: ask.name, at: ask.at ?? now }), ...(ask.to && { to: ask.to }) }
}

/** Resolved from the start: no agent owes an answer to it. */
function byAgent(
  id: string,
  text: string,
  source: CommentSource,
  { target = WHOLE_CHANGE, name, at, images }: Omit<NewShare, 'text'> & { at: string },
): Comment {
  return {
    id,
    text,
    target,
    status: 'resolved',
    resolvedAt: at,
    resolvedBy: 'agent',
    createdAt: at,
    source,
    turns: [agentTurn('message', name, text, at, images)],
  }
}

/** The comment after a request to resolve or reopen it, to mark it seen, or to do it first. */
export function updated(comment: Comment, patch: CommentPatch, now: string): Comment {
  let next = comment
  if (patch.status === 'resolved') next = resolved(next, patch, now)
  if (patch.status === 'open') next = reopened(next)
  if (patch.seen) next = { ...next, seenAt: now }
  if (patch.urgent !== undefined) next = { ...next, urgent: patch.urgent || undefined }
  // Claimed again, it comes before whatever the agent is doing.
  return patch.urgent && next.delivered && !answered(next) ? { ...next, ...WAITING } : next
}

const WAITING = { delivered: undefined, baseline: undefined }
const UNRESOLVED = { status: 'open', resolvedAt: undefined, resolvedBy: undefined } as const

function resolved(comment: Comment, { by = 'you', note = '', images }: CommentPatch, now: string): Comment {
  const next: Comment = { ...comment, status: 'resolved', resolvedAt: now, resolvedBy: by }
  if (by === 'you') return next
  return withTurn(next, agentTurn('resolve', comment.delivered?.name, note.trim(), now, images))
}

function reopened(comment: Comment): Comment {
  return { ...comment, ...UNRESOLVED, to: lastingAddress(comment), delivered: undefined }
}

/** The address without one that asked for a new conversation, once that was started: no session answers to it. */
function lastingAddress({ to, delivered }: Comment): string | undefined {
  return delivered && to?.startsWith('new:') ? undefined : to
}

/** The comment with another turn; the reviewer's has it wait again, for the session that had it. */
export function replied(comment: Comment, { by, text, images }: Reply, now: string): Comment {
  const said = text.trim()
  if (!said) throw new Error('empty reply')
  if (by === 'agent') return withTurn(comment, agentTurn('reply', comment.delivered?.name, said, now, images))
  const had = comment.delivered?.to
  const to = lastingAddress(comment) ?? (had?.startsWith('new:') ? undefined : had)
  return withTurn({ ...reopened(comment), to, seenAt: now }, { by, text: said, at: now, kind: 'message' })
}

/** Those of the comments that have an answer the reviewer hadn't seen, now marked as seen. */
export function markedSeen(comments: readonly Comment[], now: string): Comment[] {
  return comments.filter((comment) => unseen(comment, '')).map((comment) => ({ ...comment, seenAt: now }))
}

/** The ask with the reviewer's answers; throws when they say nothing. */
export function answeredHere(ask: Comment & { source: AskSource }, answers: readonly string[], now: string): Comment {
  const text = answerText(ask.source.questions, answers)
  if (!text) throw new Error('empty answer')
  const source = { ...ask.source, answers: answers.map((answer) => answer.trim()) }
  return replied({ ...ask, source }, { by: 'you', text }, now)
}

export function isAsk(comment: Comment): comment is Comment & { source: AskSource } {
  return comment.source?.kind === 'ask'
}

/** The asks of a session that the person settled by typing to the agent, with the first words typed after each. */
export function answeredByWords(
  comments: readonly Comment[],
  key: string,
  typed: readonly { at: string; text: string }[],
): Comment[] {
  return comments.filter(isAsk).flatMap((ask) => {
    const words = typed.find(({ at }) => at > ask.createdAt)
    if (!words || !ask.source.callId || ask.to !== key || !askWaiting(ask)) return []
    return { ...ask, source: { ...ask.source, answered: { at: words.at, text: words.text, typed: true } } }
  })
}

/** The comments that these remarks add to. */
export function withProgress(comments: readonly Comment[], key: string, remarks: readonly Remark[]): Comment[] {
  const changed = new Map<string, Comment>()
  for (const remark of remarks) {
    const target = progressTarget(comments, key, remark)
    if (!target) continue
    const comment = changed.get(target.id) ?? target
    const progress = comment.progress ?? []
    const line = { at: remark.at, text: remark.text.slice(0, MAX_REMARK) }
    if (progress.some(({ at, text }) => at === line.at && text === line.text)) continue
    changed.set(comment.id, { ...comment, progress: [...progress, line].slice(-MAX_PROGRESS) })
  }
  return [...changed.values()]
}

/** The comment in an agent's hands. An answer to its question is settled by that: nothing is owed to it. */
export function claimed(comment: Comment, delivered: Delivery, baseline?: WorktreeState): Comment {
  const next = { ...comment, delivered, ...(baseline && { baseline }) }
  return isAsk(comment) ? { ...next, status: 'resolved', resolvedAt: delivered.at, resolvedBy: 'you' } : next
}

/** The comment waiting again, as if it had never been claimed. */
export function unclaimed(comment: Comment): Comment {
  return { ...comment, ...WAITING, ...(isAsk(comment) && UNRESOLVED) }
}

/** The waiting comments whose address is gone, now for any session. Answers keep going to the agent that asked. */
export function readdressed(comments: readonly Comment[], isGone: (address: string) => boolean): Comment[] {
  return waiting(comments)
    .filter((comment) => comment.to && !isAsk(comment) && isGone(comment.to))
    .map((comment) => ({ ...comment, to: undefined }))
}

function lastAgentTurn({ turns }: Comment): CommentTurn | undefined {
  return turns?.findLast((turn) => turn.by === 'agent')
}

function agentTurn(
  kind: CommentTurn['kind'],
  name: string | undefined,
  text: string,
  at: string,
  images: Image[] = [],
): CommentTurn {
  return { by: 'agent', ...(name && { name }), text, at, kind, ...(images.length > 0 && { images }) }
}

function withTurn(comment: Comment, turn: CommentTurn): Comment {
  return { ...comment, turns: [...(comment.turns ?? []), turn] }
}
