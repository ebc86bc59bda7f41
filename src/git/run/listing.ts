/** The entries of a listing made with `-z`, which gives every name as it is, whatever characters it holds. */
export function parseListing(text: string): string[] {
  return text.split('\0').filter((entry) => entry !== '')
}

/** The path or name on the only line of an answer; blanks at its end belong to it. */
export function parseLine(text: string): string {
  return text.replace(/\r?\n$/, '')
}
