import { AGENT_KINDS, canBeWoken } from '../../../common/agent-kinds.ts'
import { AGENTS } from '../kinds/agents.ts'
import type { Answer, AskedQuestions, Message, ToolCall, TranscriptFormat, TurnState } from '../kinds/contract.ts'
import type { Line } from '../kinds/lines.ts'

// Each line shows which agent has written it, so it is safe to try all formats.

const FORMS = AGENT_KINDS.filter(canBeWoken).map((kind) => AGENTS[kind].conversations.lines)

/** Returns a filter for lines that may contain a typed message, one of these marks or a match of `others`. */
export function lineFilter(
  marks: readonly (keyof TranscriptFormat['marks'])[],
  others?: RegExp,
): (text: string) => boolean {
  const known = FORMS.flatMap((form) => marks.map((mark) => form.marks[mark]))
  const any = new RegExp([...known, ...(others ? [others] : [])].map(({ source }) => source).join('|'))
  return (text) => FORMS.some(({ isTyped }) => isTyped?.(text)) || any.test(text)
}

/** Returns the first result that isn't empty. */
function first<T>(find: (form: TranscriptFormat) => T | undefined): T | undefined {
  for (const form of FORMS) {
    const found = find(form)
    if (found) return found
  }
  return undefined
}

export const messageIn = (line: Line): Message | undefined => first((form) => form.message(line))

export const turnIn = (line: Line): TurnState | undefined => first((form) => form.turn(line))

export const opensTurn = (line: Line): boolean => FORMS.some((form) => form.opensTurn(line))

export const modeIn = (line: Line): string => first((form) => form.mode?.(line)) ?? ''

export const callIn = (line: Line): ToolCall | undefined => first((form) => form.call?.(line))

export const typedIn = (line: Line): string => first((form) => form.typed(line)) ?? ''

export const askedIn = (line: Line): AskedQuestions[] => FORMS.flatMap((form) => form.asked(line))

export const answersIn = (line: Line): Answer[] => FORMS.flatMap((form) => form.answered(line))

export const answersToHook = (input: Line): Answer[] => FORMS.flatMap((form) => form.answeredInHook(input))
