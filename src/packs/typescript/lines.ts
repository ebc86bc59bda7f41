/** The lines of a text that a pattern fits, with their numbers. */
export function matchingLines(text: string, pattern: RegExp): { match: RegExpExecArray; line: number }[] {
  return text.split('\n').flatMap((each, index) => {
    const match = pattern.exec(each)
    return match ? [{ match, line: index + 1 }] : []
  })
}
