import { lineAt } from '../../contract.ts'

/** Where models are looked for that are declared in code. */
export const isModelFile = (path: string): boolean => /\.[jt]s$/.test(path) && /entit|model/i.test(path)

/** The model that a variable such as `orderRepository` or `OrderModel` stands for. */
export const modelOf = (receiver: string): string => receiver.replace(/(?<=.)(?:Model|Collection|Repository|Repo)$/, '')

/** The calls that define tables, each with the text from the end of the match to the bracket that closes it. */
export function definitions(text: string, pattern: RegExp): { match: RegExpExecArray; line: number; body: string }[] {
  const calls = [...text.matchAll(pattern)]
  return calls.map((match, index) => ({
    match,
    line: lineAt(text, match.index),
    // No definition stands inside another, so one that is never closed ends before the next.
    body: enclosed(text.slice(match.index + match[0].length, calls[index + 1]?.index)),
  }))
}

function enclosed(text: string): string {
  let depth = 1
  for (const { 0: bracket, index } of text.matchAll(/[()[\]{}]/g)) {
    depth += '([{'.includes(bracket) ? 1 : -1
    if (depth === 0) return text.slice(0, index)
  }
  return text
}
