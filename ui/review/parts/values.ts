/** Joins node ids for an attribute. They contain names from the repository, so the separator is escaped. */
export function joinIds(ids: readonly string[]): string {
  return ids.map((id) => id.replace(/[%>]/g, (character) => (character === '%' ? '%25' : '%3E'))).join('>')
}

export function splitIds(value: string): string[] {
  return value.split('>').map((id) => id.replace(/%(25|3E)/g, (_, code) => (code === '25' ? '%' : '>')))
}

/** Splits "src/a|b.ts|12" into the file "src/a|b.ts" and line 12. */
export function splitPlace(value: string): { file: string; line: number } {
  const bar = value.lastIndexOf('|')
  return { file: value.slice(0, bar), line: Number(value.slice(bar + 1)) }
}
