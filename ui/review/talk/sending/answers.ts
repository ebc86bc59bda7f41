import type { AskSource, Question } from '../../../../common/records/comments.ts'

/** What the person has chosen and written so far, for each question of an ask. */
export interface Begun {
  picked: readonly (readonly string[])[]
  /** Absent while the box for an answer in one's own words is closed. */
  typed: readonly (string | undefined)[]
}

/** Nothing is chosen, and nothing written. */
export const NOTHING_BEGUN: Begun = { picked: [], typed: [] }

/** One answer a question; empty where there is none yet. */
export function questionAnswers({ questions }: Pick<AskSource, 'questions'>, { picked, typed }: Begun): string[] {
  return questions.map(({ multi }, at) => {
    const own = typed[at]?.trim()
    if (multi) return [...(picked[at] ?? []), own].filter(Boolean).join(', ')
    return own ?? picked[at]?.[0] ?? ''
  })
}

/** One click on an option answers it. */
export function singleChoiceQuestion({ questions }: Pick<AskSource, 'questions'>): boolean {
  return questions.length === 1 && !questions[0]!.multi
}

/** What is begun after a click on an option. */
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

/** The list with another value at a place, as long as that takes. */
export function put<T>(list: readonly T[], at: number, value: T): T[] {
  return Array.from({ length: Math.max(list.length, at + 1) }, (_, each) => (each === at ? value : list[each]!))
}

/** The options that an answer names, and what the person wrote beside them. */
export function readAnswer({ options, multi }: Question, answer: string): { picked: string[]; own: string } {
  const labels = options.map(({ label }) => label).sort((a, b) => b.length - a.length)
  if (!multi) return labels.includes(answer) ? { picked: [answer], own: '' } : { picked: [], own: answer }
  const picked: string[] = []
  const own: string[] = []
  for (let rest = answer; rest; ) {
    // An option may have a comma itself.
    const label = labels.find((each) => rest === each || rest.startsWith(`${each}, `))
    const part = label ?? rest.split(', ', 1)[0]!
    if (label) picked.push(part)
    else if (part) own.push(part)
    rest = rest.slice(part.length + 2)
  }
  return { picked, own: own.join(', ') }
}
