/** For commands with `-z`, which print names without quotes and escapes. */
export function parseListing(text: string): string[] {
  return text.split('\0').filter((entry) => entry !== '')
}

/** Keeps spaces at the end, which may belong to the name. */
export function parseLine(text: string): string {
  return text.replace(/\r?\n$/, '')
}
