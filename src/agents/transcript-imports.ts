import { canBeWoken, type WakeableKind } from '../../common/agent-kinds.ts'
import { isAsk } from '../../common/is-ask.ts'
import type { AgentSession } from '../../common/records/agents.ts'
import { storeImages } from '../comments/attachments.ts'
import { isBeingWritten, readComments } from '../comments/comment-file.ts'
import { oncePerList } from '../comments/comment-rules.ts'
import { addProgress, answeredByTyping, answeredElsewhere, ask, share } from '../comments/comments.ts'
import { allComments } from '../comments/past-comments.ts'
import type { Remark } from '../comments/progress-rules.ts'
import type { WorktreeSession } from '../work/change/worktree-session.ts'
import type { Recipients } from './delivery/recipients.ts'
import { type AgentsHost, notifyComments } from './runs/agents-host.ts'
import { changeLabel } from './runs/worktree-runs.ts'
import { scanNarration } from './transcripts/narration.ts'
import { type QuestionScan, scanQuestions } from './transcripts/questions.ts'
import { type ShownItem, shownImages } from './transcripts/shown-images.ts'
import { nearEnd, newLines, type ReadState, wasRewritten } from './transcripts/transcript-lines.ts'
import { transcriptOf } from './transcripts/transcripts.ts'

/** Imports images, questions and remarks from the agents' transcripts into the comments. */
export interface TranscriptImports {
  /** Imports what the agent has shown since the last import. Never rejects. */
  importShown(worktree: string, changeId: string, agent: AgentSession): Promise<void>
  importQuestions(): void
  importNarration(): void
}

/** A conversation with its changes, starting with the one it works in. */
interface Followed {
  agent: AgentSession
  kind: WakeableKind
  changes: [WorktreeSession, ...WorktreeSession[]]
}

// How much of a conversation to read at first, and how old the images and questions in it may be.
const SHOWN_BYTES = 8 * 2 ** 20
const FIRST_BYTES = 4 * 2 ** 20
const HOUR_MS = 60 * 60 * 1000
const SHOWN_MS = HOUR_MS
const ASKED_MS = 6 * HOUR_MS
// How long to continue after a comment is resolved, since the agent's last remark on it may still be unread.
const LAST_WORDS_MS = 30_000

export function createTranscriptImports(
  host: AgentsHost,
  { isResumable }: Pick<Recipients, 'isResumable'>,
): TranscriptImports {
  const { tracker, persist } = host
  // The read position in each conversation, by its key.
  const shownAt = new Map<string, ReadState & { since: string }>()
  const questionsAt = new Map<string, ReadState>()
  const narrationAt = new Map<string, ReadState & { inbox: string[][] }>()

  const listed = () => [...tracker.changes.values()].filter((change) => change.active)

  async function importShown(worktree: string, changeId: string, agent: AgentSession): Promise<void> {
    if (!persist || !canBeWoken(agent.kind) || agent.elsewhere) return
    const state = stateOf(shownAt, agent, SHOWN_BYTES, { since: ago(SHOWN_MS) })
    if (!state) return
    const found = shownImages(newLines(state), state.since)
    state.since = found.at(-1)?.at ?? state.since
    let count = 0
    for (const item of found) {
      try {
        count += await keepShown({ id: changeId, path: worktree }, agent, item)
      } catch (error) {
        tracker.emit('log', `couldn't keep what ${agent.name} showed: ${(error as Error).message}`)
      }
    }
    if (count === 0) return
    const what = count === 1 ? 'screenshot or recording' : 'screenshots or recordings'
    tracker.emit('log', `${agent.name} showed ${count} ${what} on ${tracker.get(changeId)?.branch || changeId}`)
    notifyComments(host, changeId)
  }

  /** Returns the conversations for which `isWanted` is true, with their changes. */
  function follow(isWanted: (agent: AgentSession, change: WorktreeSession) => boolean): Followed[] {
    const found = new Map<string, Followed>()
    for (const change of listed()) {
      for (const agent of tracker.agents.in(change.id)) {
        const { kind } = agent
        if (!canBeWoken(kind) || !isWanted(agent, change)) continue
        const before = found.get(agent.key)?.changes
        const isHome = !before || !agent.elsewhere
        found.set(agent.key, { agent, kind, changes: isHome ? [change, ...(before ?? [])] : [...before, change] })
      }
    }
    // Each line is read only once, so skip a conversation if one of its comment files is locked. The next import
    // follows soon.
    return [...found.values()].filter(({ changes }) => !changes.some(({ path }) => isBeingWritten(path)))
  }

  function importQuestions(): void {
    for (const followed of follow(isResumable)) for (const { id } of readQuestions(followed)) notifyComments(host, id)
  }

  /**
   * Returns the changes whose comments were updated. The agent may have left the worktree of its question by the time
   * of the answer.
   */
  function readQuestions({ agent, kind, changes }: Followed): WorktreeSession[] {
    const isFirst = !questionsAt.has(agent.key)
    const state = stateOf(questionsAt, agent, FIRST_BYTES, {})
    if (!state) return []
    const calls = changes.flatMap((change) => callsIn(isFirst ? allComments(change) : readComments(change.path)))
    const scan = scanQuestions(newLines(state), calls)
    const asked = scan.asked.filter(
      (question) => !calls.includes(question.callId) && !(isFirst && isPast(question, scan)),
    )
    const [home] = changes
    for (const question of asked) {
      ask(home.path, { ...question, via: kind, name: agent.name, to: agent.key })
      tracker.emit('log', `${agent.name} asked a question on ${changeLabel(home)}`)
    }
    return changes.filter((change) => {
      const { path } = change
      const answered = scan.answered.filter(({ callId, ...answer }) => answeredElsewhere(path, callId, answer))
      const isTyped = scan.typed.length > 0 && answeredByTyping(path, agent.key, scan.typed)
      return answered.length > 0 || isTyped || (change === home && asked.length > 0)
    })
  }

  function importNarration(): void {
    const since = Date.now() - LAST_WORDS_MS
    const isAtWork = ({ key, kind }: AgentSession, { path }: WorktreeSession) => {
      const done = doneAt(readComments(path))
      return [key, `new:${kind}`].some((recipient) => (done.get(recipient) ?? 0) > since)
    }
    for (const { agent, changes } of follow(isAtWork)) {
      const said = readNarration(agent)
      // The pages are notified when the engine notices the change of the comment file.
      if (said.length > 0) for (const { path } of changes) addProgress(path, agent.key, said)
    }
  }

  function readNarration(agent: AgentSession): Remark[] {
    const state = stateOf(narrationAt, agent, FIRST_BYTES, { inbox: [] })
    if (!state) return []
    if (wasRewritten(state)) state.inbox = []
    const { said, inbox } = scanNarration(newLines(state), state.inbox)
    state.inbox = inbox
    return said
  }

  return { importShown, importQuestions, importNarration }
}

/** Returns the read position of a conversation, or undefined if it isn't stored. */
function stateOf<T extends object>(
  states: Map<string, ReadState & T>,
  agent: AgentSession,
  bytes: number,
  start: T,
): (ReadState & T) | undefined {
  const known = states.get(agent.key)
  const file = transcriptOf(agent)
  if (known) {
    // Claude Code moves the transcript when it goes to another worktree.
    if (file) known.file = file
    return known
  }
  const place = file && nearEnd(file, bytes)
  if (!place) return undefined
  const state = { ...place, ...start }
  states.set(agent.key, state)
  return state
}

/** Adds new images to the worktree's comments, and returns their number. */
async function keepShown(
  worktree: { id: string; path: string },
  { name }: AgentSession,
  { text, paths, at }: ShownItem,
): Promise<number> {
  const images = await storeImages(paths)
  const known = allComments(worktree).flatMap(({ turns = [] }) => turns.flatMap((turn) => turn.images ?? []))
  const fresh = images.filter(({ hash }) => !known.some((image) => image.hash === hash))
  if (fresh.length > 0) share(worktree.path, { text, images: fresh, name, at })
  return fresh.length
}

/** Whether a question found by the first read is too old or already settled. */
function isPast({ callId, at }: QuestionScan['asked'][number], { answered, typed }: QuestionScan): boolean {
  return (
    at < ago(ASKED_MS) || answered.some((answer) => answer.callId === callId) || typed.some((words) => words.at > at)
  )
}

const callsIn = oncePerList((comments) => comments.filter(isAsk).flatMap(({ source }) => source.callId ?? []))

/** When an agent has resolved the last of its comments, by conversation key. Infinity while one is open. */
const doneAt = oncePerList((comments) => {
  const times = new Map<string, number>()
  for (const { delivered, status, resolvedAt } of comments) {
    const time = status === 'open' ? Number.POSITIVE_INFINITY : Date.parse(resolvedAt ?? '') || 0
    if (delivered) times.set(delivered.to, Math.max(time, times.get(delivered.to) ?? 0))
  }
  return times
})

function ago(ms: number): string {
  return new Date(Date.now() - ms).toISOString()
}
