const FROM_IMPORT = /^\s*from\s+\S+\s+import\b/
// A call or a name that only begins like it is none: `import('./orders')`, `importOrders(db)`.
const IMPORT = /^\s*import(?=\s*['"{*]|\s+[\w$]|\s*\(\s*$)/
const PLAIN_NAMES = /^\s*import\s+[\w.]+(?:\s+as\s+\w+)?(?:\s*,\s*[\w.]+(?:\s+as\s+\w+)?)*\s*(?:#.*)?$/
const ENDS = /\)|\bfrom\s*['"]/

/** The lines of a text or of its beginning, with those of import statements emptied. */
export function withoutImports(lines: readonly string[]): string[] {
  let open = false
  return lines.map((line) => {
    if (open) open = !ENDS.test(line)
    else if (FROM_IMPORT.test(line)) open = line.includes('(') && !line.includes(')')
    else if (IMPORT.test(line)) open = !/['"]/.test(line) && !PLAIN_NAMES.test(line)
    else return line
    return ''
  })
}

/** The beginnings of statements that bring names with `require`. */
export const REQUIRED = /(?:const|let|var)\s+(?:[\w$]+|\{[^{}]*\})\s*=\s*require\(/g

/** The words of the statements in a text that bring names from other modules. */
export function importedWords(lines: readonly string[]): Set<string> {
  const code = withoutImports(lines)
  const imports = lines.filter((line, at) => line !== code[at])
  return new Set([...imports, ...(code.join('\n').match(REQUIRED) ?? [])].join('\n').match(/[\w$]+/g))
}
