import type { AskSource, Question } from '../../../../common/records/comments.ts'

/** The user's unsent answers, for each question in a comment. */
export interface Begun {
  picked: readonly (readonly string[])[]
  /** Undefined while the text field for another answer is closed. */
  typed: readonly (string | undefined)[]
}

export const NOTHING_BEGUN: Begun = { picked: [], typed: [] }

/** Returns an answer for each question, which is empty if there is none yet. */
export function questionAnswers({ questions }: Pick<AskSource, 'questions'>, { picked, typed }: Begun): string[] {
  return questions.map(({ multi }, at) => {
    const own = typed[at]?.trim()
    if (multi) return [...(picked[at] ?? []), own].filter(Boolean).join(', ')
    return own ?? picked[at]?.[0] ?? ''
  })
}

/** Whether a single click on an option completes the answer. */
export function singleChoiceQuestion({ questions }: Pick<AskSource, 'questions'>): boolean {
  return questions.length === 1 && !questions[0]!.multi
}

/** Returns the answers after a click on an option. */
export function pick(
  { questions }: Pick<AskSource, 'questions'>,
  begun: Begun,
  question: number,
  label: string,
): Begun {
  const before = begun.picked[question] ?? []
  if (!questions[question]!.multi) {
    return { picked: put(begun.picked, question, [label]), typed: put(begun.typed, question, undefined) }
  }
  const after = before.includes(label) ? before.filter((each) => each !== label) : [...before, label]
  return { ...begun, picked: put(begun.picked, question, after) }
}

/** Returns the list with another value at an index, and extends it if necessary. */
export function put<T>(list: readonly T[], at: number, value: T): T[] {
  return Array.from({ length: Math.max(list.length, at + 1) }, (_, each) => (each === at ? value : list[each]!))
}

/** Splits an answer into the selected options and the user's own text. */
export function readAnswer({ options, multi }: Question, answer: string): { picked: string[]; own: string } {
  const labels = options.map(({ label }) => label).sort((a, b) => b.length - a.length)
  if (!multi) return labels.includes(answer) ? { picked: [answer], own: '' } : { picked: [], own: answer }
  const picked: string[] = []
  const own: string[] = []
  for (let rest = answer; rest; ) {
    // An option may contain a comma.
    const label = labels.find((each) => rest === each || rest.startsWith(`${each}, `))
    const part = label ?? rest.split(', ', 1)[0]!
    if (label) picked.push(part)
    else if (part) own.push(part)
    rest = rest.slice(part.length + 2)
  }
  return { picked, own: own.join(', ') }
}
