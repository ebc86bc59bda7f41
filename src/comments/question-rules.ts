import { factsOf } from '../../common/agent-kinds.ts'
import { type Ask, isAsk } from '../../common/is-ask.ts'
import type { AskSource, Comment, CommentSource, Question } from '../../common/records/comments.ts'
import { byAgent, replied } from './comment-rules.ts'

// The questions of agents to the user are stored as comments.

export interface NewAsk extends Pick<AskSource, 'questions' | 'via' | 'callId'> {
  name?: string
  at?: string
  /** The key of the conversation that asks. */
  to?: string
}

/** Whether an agent's question still waits for the user. */
export function askWaiting({ source, turns = [], resolvedBy }: Comment): boolean {
  if (source?.kind !== 'ask' || source.answered || source.dismissed) return false
  return resolvedBy !== 'you' && !turns.some((turn) => turn.by === 'you')
}

/** Whether the answer must be sent without other comments, because the agent has asked with its own tool. */
export function goesAlone({ source }: Comment): boolean {
  return source?.kind === 'ask' && factsOf(source.via).answersAlone === true && !!source.callId
}

export function answerText(questions: readonly Question[], answers: readonly string[]): string {
  if (questions.length === 1) return (answers[0] ?? '').trim()
  return questions
    .map(({ header, text }, at) => `${header || text}: ${answers[at]?.trim() || '(no answer)'}`)
    .join('\n')
}

export function newAsk(id: string, ask: NewAsk, now: string): Comment {
  const questions = ask.questions
    .map((question) => ({
      ...question,
      text: question.text.trim(),
      options: question.options.filter((option) => option.label.trim()),
    }))
    .filter((question) => question.text)
  if (questions.length === 0) throw new Error('no question to ask')
  const text = questions.map((question) => question.text).join('\n\n')
  const source: CommentSource = { kind: 'ask', questions, via: ask.via, ...(ask.callId && { callId: ask.callId }) }
  return { ...byAgent(id, text, source, { name: ask.name, at: ask.at ?? now }), ...(ask.to && { to: ask.to }) }
}

/** Adds the user's answers to a question. Throws "empty answer". */
export function answeredHere(ask: Ask, answers: readonly string[], now: string): Comment {
  const text = answerText(ask.source.questions, answers)
  if (!text) throw new Error('empty answer')
  const source = { ...ask.source, answers: answers.map((answer) => answer.trim()) }
  return replied({ ...ask, source }, { by: 'you', text }, now)
}

/**
 * Marks a question as answered in the agent's own app or terminal, unless the agent already has an answer. Drops an
 * answer that was given here but not sent yet, so that the agent doesn't get two.
 */
export function answeredThere(ask: Ask, answered: NonNullable<AskSource['answered']>): Comment[] {
  const { answers: _dropped, ...source } = ask.source
  const turns = ask.turns?.filter((turn) => turn.by !== 'you')
  if (source.answered) return []
  if (turns?.length === ask.turns?.length) return [{ ...ask, source: { ...source, answered } }]
  if (ask.delivered || !answered.text) return []
  const settled = { status: 'resolved', resolvedBy: 'agent', resolvedAt: answered.at } as const
  return [{ ...ask, ...settled, turns, source: { ...source, answered } }]
}

/**
 * Returns the questions of a conversation that the user has answered by writing to the agent, each with the first
 * message after it.
 */
export function answeredByWords(
  comments: readonly Comment[],
  key: string,
  typed: readonly { at: string; text: string }[],
): Comment[] {
  return comments.filter(isAsk).flatMap((ask) => {
    const words = typed.find(({ at }) => at > ask.createdAt)
    if (!words || !ask.source.callId || ask.to !== key || !askWaiting(ask)) return []
    return { ...ask, source: { ...ask.source, answered: { at: words.at, text: words.text, typed: true } } }
  })
}
