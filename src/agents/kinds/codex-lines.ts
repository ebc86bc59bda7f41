import { AGENT_FACTS } from '../../../common/agent-kinds.ts'
import { asList, asObject, asObjects, asText, isText, jsonIn, objectIn } from '../../../common/json-values.ts'
import type { Question } from '../../../common/records/comments.ts'
import type { Answer, Message, ToolCall, TranscriptFormat, TurnState } from './contract.ts'
import { type Line, optionsIn, textsIn } from './lines.ts'

const { questionTool } = AGENT_FACTS.codex

const REPLY = /<send_user_message_question_reply>(.*?)<\/send_user_message_question_reply>/s

const TURNS: Record<string, TurnState> = {
  task_complete: 'over',
  turn_complete: 'over',
  turn_aborted: 'stopped',
  task_started: 'under way',
  turn_started: 'under way',
  user_message: 'under way',
}

/** The tools that may wait for the user: for a permission or, in plan mode, for an answer. */
const MAY_ASK: readonly unknown[] = ['exec_command', 'shell', 'shell_command', 'apply_patch', 'request_user_input']

export const codexLines: TranscriptFormat = {
  marks: {
    turn: /"(?:task|turn)_(?:started|complete|aborted)"/,
    remark: /"commentary"|"final_answer"/,
    question: /"user_message"|"UserMessage"|request_user_input_async|send_user_message_question_reply/,
  },
  message: messageIn,
  turn: (line) => TURNS[eventIn(line)],
  opensTurn: (line) => ['task_started', 'turn_started'].includes(eventIn(line)),
  call: callIn,
  typed(line) {
    const { message, item } = asObject(line.payload)
    if (eventIn(line) === 'user_message') return String(message ?? '')
    // Newer versions report all messages in this form.
    const { type, content } = asObject(item)
    return line.type === 'event_msg' && type === 'UserMessage' ? textsIn(content).join('\n') : ''
  },
  asked(line) {
    const { type, name, call_id: callId, arguments: input } = asObject(line.payload)
    return type === 'function_call' && name === questionTool ? [{ callId, questions: questionsIn(input) }] : []
  },
  answered(line) {
    const said = messageIn(line)
    return said?.role === 'user' ? answersIn(said.texts.join('\n')) : []
  },
  answeredInHook: ({ prompt }) => (isText(prompt) ? answersIn(prompt) : []),
}

const eventIn = (line: Line) => (line.type === 'event_msg' ? String(asObject(line.payload).type) : '')

function messageIn(line: Line): Message | undefined {
  const { type, role, phase, content } = asObject(line.payload)
  if (line.type !== 'response_item' || type !== 'message') return undefined
  return { role, texts: textsIn(content), isRemark: role === 'assistant' && phase === 'commentary' }
}

function callIn(line: Line): ToolCall | undefined {
  const { type, name, call_id: callId, input } = asObject(line.payload)
  if (line.type !== 'response_item' || !callId) return undefined
  if (type === 'function_call_output' || type === 'custom_tool_call_output') return { callId, hasEnded: true }
  if (type !== 'function_call' && type !== 'custom_tool_call') return undefined
  // Some models call the tools from a script.
  const tools = name === 'exec' ? [...String(input).matchAll(/\btools\.(\w+)/g)].map(([, tool]) => tool) : [name]
  return tools.length > 0 && tools.every((tool) => MAY_ASK.includes(tool)) ? { callId, hasEnded: false } : undefined
}

function questionsIn(input: unknown): Question[] {
  return asObjects(objectIn(asText(input)).questions).flatMap(({ title, question, options }) => {
    const text = isText(title) ? title : question
    return isText(text) ? { text, options: optionsIn(options) } : []
  })
}

/** Parses the answers in the format that Codex receives, and combines those to the same tool call. */
function answersIn(text: string): Answer[] {
  const texts = new Map<string, string[]>()
  for (const { questionItemId, answer } of asObjects(jsonIn(REPLY.exec(text)?.[1] ?? ''))) {
    const callId = asList(jsonIn(asText(questionItemId)))[1]
    if (!isText(callId)) continue
    const known = texts.get(callId) ?? []
    texts.set(callId, isText(answer) ? [...known, answer] : known)
  }
  return [...texts].map(([callId, answers]) => ({ callId, text: answers.join('\n') }))
}
