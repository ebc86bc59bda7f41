import type { Question } from '../../../common/records/comments.ts'
import { commentsIn, type Line, messageIn, object, parse, textsIn, timeOf } from './transcript-messages.ts'

/** What an agent asked with its own question tool, and what became of it where it was asked. */
export interface QuestionScan {
  asked: { callId: string; at: string; questions: Question[] }[]
  /** An empty text: closed without an answer. */
  answered: { callId: string; at: string; text: string }[]
  /** What the person typed to the agent. */
  typed: { at: string; text: string }[]
}

type Asked = Omit<QuestionScan['asked'][number], 'at'>
type Answer = Omit<QuestionScan['answered'][number], 'at'>

const CODEX_TOOL = 'request_user_input_async'
const CLAUDE_TOOL = 'AskUserQuestion'
const CODEX_REPLY = /<send_user_message_question_reply>(.*?)<\/send_user_message_question_reply>/s
const MAY_TELL =
  /"user_message"|"UserMessage"|request_user_input_async|send_user_message_question_reply|AskUserQuestion/
const REFUSED = /doesn't want to proceed|rejected/i

// What the agents' apps put into a conversation by themselves.
const INSERTED = [
  /^\[Request interrupted/,
  /^<(command-|local-command|system-reminder|environment_context|user_instructions|user_shell_command|turn_aborted)/,
  /^# AGENTS\.md instructions/,
  /send_user_message_question_reply/,
]

/**
 * Finds questions and their answers. `open` are the calls that asked before these lines and may be answered in them: what all
 * the other tools gave stands there as well, and is long.
 */
export function scanQuestions(lines: Iterable<string>, open: Iterable<string> = []): QuestionScan {
  const found: QuestionScan = { asked: [], answered: [], typed: [] }
  const calls = new Set(open)
  for (const text of lines) {
    const isTyped = text.includes('"type":"user"') && !text.includes('"tool_use_id"')
    if (!isTyped && !MAY_TELL.test(text) && ![...calls].some((callId) => text.includes(callId))) continue
    const line = parse(text)
    if (!line) continue
    const at = timeOf(line) ?? new Date().toISOString()
    const words = typedIn(line)
    if (words) {
      found.typed.push({ at, text: words })
      continue
    }
    for (const asked of askedIn(line)) {
      calls.add(asked.callId)
      found.asked.push({ ...asked, at })
    }
    found.answered.push(...answersIn(line).map((answer) => ({ ...answer, at })))
  }
  return found
}

/** The answers that a hook tells of: in what Claude Code's question tool gave, or in the message that brings them to Codex. */
export function answersToHook(input: Line): Answer[] {
  const { tool_name: tool, tool_use_id: callId, tool_response: given, prompt } = input
  const answers = textsIn(Object.values(object(object(given).answers)))
  if (tool === CLAUDE_TOOL && isText(callId) && answers.length > 0) return [{ callId, text: answers.join('\n') }]
  return isText(prompt) ? codexAnswers(prompt) : []
}

/** What the person typed in a line; '' when it is something else. */
function typedIn(line: Line): string {
  const { type, message, item } = object(line.payload)
  if (line.type === 'event_msg' && type === 'user_message') return typedText(String(message ?? ''))
  // So newer versions of Codex tell of all that is said.
  const { type: kind, content: words } = object(item)
  if (line.type === 'event_msg' && kind === 'UserMessage') return typedText(textsIn(words).join('\n'))
  const said = messageIn(line)
  const { content } = object(line.message)
  const isAllText = !Array.isArray(content) || said?.texts.length === content.length
  return said?.opensTurn && isAllText ? typedText(said.texts.join('\n')) : ''
}

function typedText(text: string): string {
  const words = text.trim()
  const hasComments = commentsIn(words).length > 0
  return hasComments || INSERTED.some((form) => form.test(words)) ? '' : words
}

function askedIn(line: Line): Asked[] {
  const { type, name, call_id: callId, arguments: input } = object(line.payload)
  const asked =
    type === 'function_call' && name === CODEX_TOOL
      ? [{ callId, questions: codexQuestions(input) }]
      : partsOf(object(line.message).content)
          .filter((part) => part.type === 'tool_use' && part.name === CLAUDE_TOOL)
          .map((part) => ({ callId: part.id, questions: claudeQuestions(part.input) }))
  return asked.filter((call): call is Asked => isText(call.callId) && call.questions.length > 0)
}

function codexQuestions(input: unknown): Question[] {
  return partsOf(parse(input)?.questions).flatMap(({ title, question, options }) => {
    const text = isText(title) ? title : question
    return isText(text) ? { text, options: optionsIn(options) } : []
  })
}

function claudeQuestions(input: unknown): Question[] {
  return partsOf(object(input).questions).flatMap(({ question: text, header, multiSelect, options }) => {
    if (!isText(text)) return []
    const multi = multiSelect === true
    return { text, ...(isText(header) && { header }), ...(multi && { multi }), options: optionsIn(options) }
  })
}

/** Codex gives some options as mere texts. */
function optionsIn(options: unknown): Question['options'] {
  return [options].flat().flatMap((option) => {
    const { label, description } = isText(option) ? { label: option } : object(option)
    return isText(label) ? { label, ...(isText(description) && { description }) } : []
  })
}

function answersIn(line: Line): Answer[] {
  if (line.type === 'response_item') {
    const said = messageIn(line)
    return said?.role === 'user' ? codexAnswers(said.texts.join('\n')) : []
  }
  const { answers } = object(line.toolUseResult)
  return partsOf(object(line.message).content).flatMap(({ type, tool_use_id: callId, content }) => {
    if (type !== 'tool_result' || !isText(callId)) return []
    if (answers) return { callId, text: textsIn(Object.values(object(answers))).join('\n') }
    const text = textsIn(content).join('\n')
    return { callId, text: REFUSED.test(text) ? '' : text }
  })
}

/** The answers in the form in which Codex gets them, one for each call. */
function codexAnswers(text: string): Answer[] {
  const texts = new Map<string, string[]>()
  for (const { questionItemId, answer } of partsOf(parse(CODEX_REPLY.exec(text)?.[1]))) {
    const callId = parse(questionItemId)?.[1]
    if (!isText(callId)) continue
    const known = texts.get(callId) ?? []
    texts.set(callId, isText(answer) ? [...known, answer] : known)
  }
  return [...texts].map(([callId, answers]) => ({ callId, text: answers.join('\n') }))
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
const partsOf = (list: unknown): Line[] => (Array.isArray(list) ? list.map(object) : [])
