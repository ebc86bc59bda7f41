import { factsOf } from '../../common/agent-kinds.ts'
import type { AskSource, Comment, CommentSource, Question } from '../../common/records/comments.ts'
import { byAgent, replied } from './comment-rules.ts'

// What agents ask the reviewer, which is kept as a comment.

/** What an agent asks. */
export interface NewAsk extends Pick<AskSource, 'questions' | 'via' | 'callId'> {
  name?: string
  at?: string
  /** The key of the session that asks. */
  to?: string
}

export function isAsk(comment: Comment): comment is Comment & { source: AskSource } {
  return comment.source?.kind === 'ask'
}

/** An agent's question that still waits for the reviewer. */
export function askWaiting({ source, turns = [], resolvedBy }: Comment): boolean {
  if (source?.kind !== 'ask' || source.answered || source.dismissed) return false
  return resolvedBy !== 'you' && !turns.some((turn) => turn.by === 'you')
}

/** An answer that has to reach its agent alone, since that asked with its own tool. */
export function goesAlone({ source }: Comment): boolean {
  return source?.kind === 'ask' && factsOf(source.via).answersAlone === true && !!source.callId
}

/** The reviewer's answers as one text. */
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

/** The ask with the reviewer's answers; throws when they say nothing. */
export function answeredHere(ask: Comment & { source: AskSource }, answers: readonly string[], now: string): Comment {
  const text = answerText(ask.source.questions, answers)
  if (!text) throw new Error('empty answer')
  const source = { ...ask.source, answers: answers.map((answer) => answer.trim()) }
  return replied({ ...ask, source }, { by: 'you', text }, now)
}

/**
 * The ask as it was settled where it was asked, unless its agent has an answer. One given here that still waits is dropped then:
 * the agent must not hear two.
 */
export function answeredThere(
  ask: Comment & { source: AskSource },
  answered: NonNullable<AskSource['answered']>,
): Comment[] {
  const { answers: _dropped, ...source } = ask.source
  const turns = ask.turns?.filter((turn) => turn.by !== 'you')
  if (source.answered) return []
  if (turns?.length === ask.turns?.length) return [{ ...ask, source: { ...source, answered } }]
  if (ask.delivered || !answered.text) return []
  const settled = { status: 'resolved', resolvedBy: 'agent', resolvedAt: answered.at } as const
  return [{ ...ask, ...settled, turns, source: { ...source, answered } }]
}

/** The asks of a session that the person settled by typing to the agent, with the first words typed after each. */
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
