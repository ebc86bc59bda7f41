import { AGENT_FACTS } from '../../../common/agent-kinds.ts'
import { asObject, asObjects, isText } from '../../../common/json-values.ts'
import type { Question } from '../../../common/records/comments.ts'
import type { Answer, AskedQuestions, Message, TranscriptFormat, TurnState } from './contract.ts'
import { type Line, optionsIn, textsIn } from './lines.ts'

const { questionTool } = AGENT_FACTS.claude

// The stop reasons that end a turn, the note after an interrupt, and the user's commands to Claude Code itself, which
// are possible at any time.
const ENDS: readonly unknown[] = ['end_turn', 'stop_sequence', 'max_tokens', 'refusal']
const STOPPED = /^\s*\[Request interrupted by user/
const COMMAND = /^\s*<(command-|local-command-|bash-)/

const REFUSED = /doesn't want to proceed|rejected/i
/** The result of the tool that ends plan mode. The next message of the user may be the first to name the new mode. */
const PLAN_APPROVED = /^User has approved (?:your plan|exiting plan mode)/

export const claudeLines: TranscriptFormat = {
  marks: {
    turn: /"(?:end_turn|stop_sequence|max_tokens|refusal|turn_duration)"/,
    remark: /"tool_use"/,
    question: /AskUserQuestion/,
  },
  isTyped: (text) => text.includes('"type":"user"') && !text.includes('"tool_use_id"'),
  message: messageIn,
  turn: turnIn,
  opensTurn,
  mode({ permissionMode, message }) {
    if (isText(permissionMode)) return permissionMode
    const isApproval = asObjects(asObject(message).content).some(
      ({ type, content }) => type === 'tool_result' && textsIn(content).some((text) => PLAN_APPROVED.test(text)),
    )
    return isApproval ? 'default' : ''
  },
  typed(line) {
    const { content } = asObject(line.message)
    const texts = opensTurn(line) ? textsIn(content) : []
    const isAllText = !Array.isArray(content) || texts.length === content.length
    return isAllText ? texts.join('\n') : ''
  },
  asked: (line) =>
    asObjects(asObject(line.message).content)
      .filter((part) => part.type === 'tool_use' && part.name === questionTool)
      .map((part): AskedQuestions => ({ callId: part.id, questions: questionsIn(part.input) })),
  answered: answersIn,
  answeredInHook({ tool_name: tool, tool_use_id: callId, tool_response: given }) {
    const answers = textsIn(Object.values(asObject(asObject(given).answers)))
    return tool === questionTool && isText(callId) && answers.length > 0 ? [{ callId, text: answers.join('\n') }] : []
  },
}

function messageIn(line: Line): Message | undefined {
  const [message, attachment] = [asObject(line.message), asObject(line.attachment)]
  if (line.type === 'user') return { role: 'user', texts: textsIn(message.content) }
  if (line.type === 'assistant') {
    return { role: 'assistant', texts: textsIn(message.content), isRemark: message.stop_reason === 'tool_use' }
  }
  if (line.type === 'attachment' && attachment.type === 'hook_additional_context') {
    return { role: 'developer', texts: textsIn(attachment.content) }
  }
  return undefined
}

/** A turn starts with a message from the user, or one sent on their behalf. Tool results have no text. */
function opensTurn(line: Line): boolean {
  return line.type === 'user' && !line.isMeta && textsIn(asObject(line.message).content).length > 0
}

function turnIn(line: Line): TurnState | undefined {
  // Running subagents will resume the conversation.
  if (line.subtype === 'turn_duration') return line.pendingBackgroundAgentCount ? 'under way' : 'over'
  if (line.isApiErrorMessage) return 'failed'
  if (line.type === 'assistant') return ENDS.includes(asObject(line.message).stop_reason) ? 'over' : 'under way'
  if (line.type !== 'user' || line.isCompactSummary) return undefined
  const said = textsIn(asObject(line.message).content).join('')
  if (COMMAND.test(said)) return undefined
  return STOPPED.test(said) ? 'stopped' : 'under way'
}

function questionsIn(input: unknown): Question[] {
  return asObjects(asObject(input).questions).flatMap(({ question: text, header, multiSelect, options }) => {
    if (!isText(text)) return []
    const multi = multiSelect === true
    return { text, ...(isText(header) && { header }), ...(multi && { multi }), options: optionsIn(options) }
  })
}

function answersIn(line: Line): Answer[] {
  const { answers } = asObject(line.toolUseResult)
  return asObjects(asObject(line.message).content).flatMap(({ type, tool_use_id: callId, content }) => {
    if (type !== 'tool_result' || !isText(callId)) return []
    if (answers) return { callId, text: textsIn(Object.values(asObject(answers))).join('\n') }
    const text = textsIn(content).join('\n')
    return { callId, text: REFUSED.test(text) ? '' : text }
  })
}
