import type { TurnState } from '../kinds/contract.ts'
import { commentsIn, NAMES_COMMENT, parse, timeOf } from '../kinds/lines.ts'
import { lineFilter, messageIn, opensTurn, turnIn } from './line-forms.ts'
import { latestLines } from './transcript-lines.ts'

/** What a conversation was told of comments, and what became of that. */
export interface ReceivedComments {
  /** By the comment's id, when it was last told of it, and how that turn ended: "cut off" when the next one began without an end. */
  comments: Map<string, { at: string; end?: Exclude<TurnState, 'under way'> | 'cut off' }>
  /** When its latest turn that is over ended; '' when none was since. */
  endedAt: string
}

const mayTell = lineFilter(['turn'], NAMES_COMMENT)
const TIME = /"timestamp":"([^"]+)"/
/** Lines aren't always written in their order. */
const SLACK_MS = 60_000

/** Reads a transcript back to a time in milliseconds. */
export function receivedSince(file: string, since: number): ReceivedComments {
  const [start, stop] = [since, since - SLACK_MS].map((ms) => new Date(ms).toISOString()) as [string, string]
  const told: ReceivedComments = { comments: new Map(), endedAt: '' }
  let end: NonNullable<ReturnType<ReceivedComments['comments']['get']>>['end']
  for (const text of latestLines(file)) {
    // What a tool was given may have a time of its own.
    const isOld = (time?: string) => !!time && time < stop
    if (isOld(TIME.exec(text)?.[1]) && isOld(timeOf(parse(text) ?? {}))) break
    if (!mayTell(text)) continue
    const line = parse(text)
    const at = line && timeOf(line)
    if (!at || at < start) continue
    const state = turnIn(line)
    if (state && state !== 'under way') {
      end = state
      told.endedAt ||= at
    }
    const message = messageIn(line)
    const named = message && message.role !== 'assistant' ? commentsIn(message.texts.join('\n')) : []
    for (const id of named) if (!told.comments.has(id)) told.comments.set(id, { at, end })
    if (state === 'under way' && opensTurn(line)) end = 'cut off'
  }
  return told
}
