import { isText, objectIn } from '../../../common/json-values.ts'
import type { Question } from '../../../common/records/comments.ts'
import { commentsIn, timeOf } from '../kinds/lines.ts'
import { answersIn, askedIn, lineFilter, typedIn } from './line-forms.ts'

/** Questions from the agent's own question tool, and how they were settled in its terminal or app. */
export interface QuestionScan {
  asked: { callId: string; at: string; questions: Question[] }[]
  /** An empty text means that the question was closed without an answer. */
  answered: { callId: string; at: string; text: string }[]
  /** Messages that the user has typed. */
  typed: { at: string; text: string }[]
}

const mayTell = lineFilter(['question'])

// Texts that the agents' apps add to a conversation.
const INSERTED = [
  /^\[Request interrupted/,
  /^<(command-|local-command|system-reminder|environment_context|user_instructions|user_shell_command|turn_aborted)/,
  /^# AGENTS\.md instructions/,
  /send_user_message_question_reply/,
]

/**
 * Finds questions and their answers. `open` are the ids of earlier tool calls that may be answered in these lines. The
 * results of all other tools are long, and aren't parsed.
 */
export function scanQuestions(lines: Iterable<string>, open: Iterable<string> = []): QuestionScan {
  const found: QuestionScan = { asked: [], answered: [], typed: [] }
  const calls = new Set(open)
  for (const text of lines) {
    if (!mayTell(text) && ![...calls].some((callId) => text.includes(callId))) continue
    const line = objectIn(text)
    if (!line) continue
    const at = timeOf(line) ?? new Date().toISOString()
    const words = ownWords(typedIn(line))
    if (words) {
      found.typed.push({ at, text: words })
      continue
    }
    for (const { callId, questions } of askedIn(line)) {
      if (!isText(callId) || questions.length === 0) continue
      calls.add(callId)
      found.asked.push({ callId, questions, at })
    }
    found.answered.push(...answersIn(line).map((answer) => ({ ...answer, at })))
  }
  return found
}

/** Returns the trimmed text, or '' if a program has added it. */
function ownWords(text: string): string {
  const words = text.trim()
  const hasComments = commentsIn(words).length > 0
  return hasComments || INSERTED.some((form) => form.test(words)) ? '' : words
}
