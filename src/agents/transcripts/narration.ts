import type { Remark } from '../../comments/progress-rules.ts'
import { commentsIn, messageIn, object, parse, timeOf } from './transcript-messages.ts'

export interface Narration {
  said: Remark[]
  /** The comments named by each message that reached the agent in its present turn, the oldest message first. */
  inbox: string[][]
}

const MAX_INBOX = 20
const OPENS_TURN = /"task_started"|"turn_started"/
const MAY_TELL = /"commentary"|"tool_use"|\[[0-9a-f]{6}\]/

/** An agent's remarks while it worked, each with what it had been given by then; `inbox` is what the last scan left. */
export function scanNarration(lines: Iterable<string>, inbox: string[][] = []): Narration {
  const said: Remark[] = []
  for (const text of lines) {
    const isTyped = text.includes('"type":"user"') && !text.includes('"tool_use_id"')
    if (!isTyped && !OPENS_TURN.test(text) && !MAY_TELL.test(text)) continue
    const line = parse(text) ?? {}
    const event = line.type === 'event_msg' && object(line.payload).type
    if (event === 'task_started' || event === 'turn_started') inbox = []
    const message = messageIn(line)
    if (!message) continue
    if (message.role === 'assistant') {
      const at = timeOf(line)
      const remarks = message.isRemark ? message.texts.map((words) => words.trim()).filter(Boolean) : []
      if (at) said.push(...remarks.map((remark) => ({ at, text: remark, on: inbox })))
      continue
    }
    const named = commentsIn(message.texts.join('\n'))
    if (message.opensTurn) inbox = []
    if (named.length > 0) inbox = [...inbox, named].slice(-MAX_INBOX)
  }
  return { said, inbox }
}
