import { objectIn } from '../../../common/json-values.ts'
import type { TurnState } from '../kinds/contract.ts'
import { commentsIn, NAMES_COMMENT, timeOf } from '../kinds/lines.ts'
import { lineFilter, messageIn, opensTurn, turnIn } from './line-forms.ts'
import { latestLines } from './transcript-lines.ts'

/** The comments that a conversation has received, and how its turns have ended. */
export interface ReceivedComments {
  /**
   * By comment id, when it was last received and how that turn ended. "cut off" means that the next turn started before
   * it had ended.
   */
  comments: Map<string, { at: string; end?: Exclude<TurnState, 'under way'> | 'cut off' }>
  /** When the latest finished turn ended, or '' if none has ended since the given time. */
  endedAt: string
}

const mayTell = lineFilter(['turn'], NAMES_COMMENT)
const TIME = /"timestamp":"([^"]+)"/
/** Lines can be out of order by up to this time. */
const SLACK_MS = 60_000

/** Reads a transcript backwards, up to a time in milliseconds. */
export function receivedSince(file: string, since: number): ReceivedComments {
  const [start, stop] = [since, since - SLACK_MS].map((ms) => new Date(ms).toISOString()) as [string, string]
  const told: ReceivedComments = { comments: new Map(), endedAt: '' }
  let end: NonNullable<ReturnType<ReceivedComments['comments']['get']>>['end']
  for (const text of latestLines(file)) {
    // The first timestamp in a line may belong to the input of a tool.
    const isOld = (time?: string) => !!time && time < stop
    if (isOld(TIME.exec(text)?.[1]) && isOld(timeOf(objectIn(text)))) break
    if (!mayTell(text)) continue
    const line = objectIn(text)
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
