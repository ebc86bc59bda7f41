import { latestLines } from './transcript-lines.ts'
import { commentsIn, messageIn, parse, timeOf } from './transcript-messages.ts'

const NAMES_ANY = /\[[0-9a-f]{6}\]/
const TIME = /"timestamp":"([^"]+)"/
/** Lines aren't always written in their order. */
const SLACK_MS = 60_000
const MOST_BYTES = 64 * 2 ** 20

/** The comments, by id, that a conversation was told of since a time in milliseconds, each with when that was last, in ISO 8601. */
export function toldSince(file: string, since: number): Map<string, string> {
  const [start, end] = [since, since - SLACK_MS].map((ms) => new Date(ms).toISOString()) as [string, string]
  const told = new Map<string, string>()
  for (const text of latestLines(file, MOST_BYTES)) {
    const [, time = ''] = TIME.exec(text) ?? []
    if (time && time < end) break
    if (!NAMES_ANY.test(text)) continue
    const line = parse(text) ?? {}
    const [at, message] = [timeOf(line), messageIn(line)]
    if (!at || at < start || !message || message.role === 'assistant') continue
    for (const id of commentsIn(message.texts.join('\n'))) if (!told.has(id)) told.set(id, at)
  }
  return told
}
