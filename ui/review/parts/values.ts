/** Node ids as one attribute value. They carry names from the repository, which may hold the separator. */
export function joinIds(ids: readonly string[]): string {
  return ids.map((id) => id.replace(/[%>]/g, (character) => (character === '%' ? '%25' : '%3E'))).join('>')
}

export function splitIds(value: string): string[] {
  return value.split('>').map((id) => id.replace(/%(25|3E)/g, (_, code) => (code === '25' ? '%' : '>')))
}

/** "src/a|b.ts|12" is line 12 of "src/a|b.ts". */
export function splitPlace(value: string): { file: string; line: number } {
  const bar = value.lastIndexOf('|')
  return { file: value.slice(0, bar), line: Number(value.slice(bar + 1)) }
}
