import { objectIn } from '../../../common/json-values.ts'
import type { Remark } from '../../comments/progress-rules.ts'
import { commentsIn, NAMES_COMMENT, timeOf } from '../kinds/lines.ts'
import { lineFilter, messageIn, opensTurn } from './line-forms.ts'

export interface Narration {
  said: Remark[]
  /** The ids of the comments named by each message of the current turn, oldest message first. */
  inbox: string[][]
}

const MAX_INBOX = 20
const mayTell = lineFilter(['turn', 'remark'], NAMES_COMMENT)

/**
 * Returns an agent's remarks, each with the comments it had received by then. `inbox` is the result of the previous
 * scan.
 */
export function scanNarration(lines: Iterable<string>, inbox: string[][] = []): Narration {
  const said: Remark[] = []
  for (const text of lines) {
    if (!mayTell(text)) continue
    const line = objectIn(text)
    if (opensTurn(line)) inbox = []
    const message = messageIn(line)
    if (!message) continue
    if (message.role === 'assistant') {
      const at = timeOf(line)
      const remarks = message.texts.map((words) => words.trim()).filter(Boolean)
      const isLast = !message.isRemark
      if (at) said.push(...remarks.map((remark) => ({ at, text: remark, on: inbox, ...(isLast && { isLast }) })))
      continue
    }
    const named = commentsIn(message.texts.join('\n'))
    if (named.length > 0) inbox = [...inbox, named].slice(-MAX_INBOX)
  }
  return { said, inbox }
}
