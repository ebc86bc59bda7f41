import { ofLastText } from '../shared/last-text.ts'

export const linesOf = ofLastText((text): readonly string[] => text.split('\n'))

export function matchingLines(text: string, pattern: RegExp): { match: RegExpExecArray; line: number }[] {
  return linesOf(text).flatMap((each, index) => {
    const match = pattern.exec(each)
    return match ? [{ match, line: index + 1 }] : []
  })
}
