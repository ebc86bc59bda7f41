const FROM_IMPORT = /^\s*from\s+\S+\s+import\b/
// Doesn't match `import('./orders')` and `importOrders(db)`.
const IMPORT = /^\s*import(?=\s*['"{*]|\s+[\w$]|\s*\(\s*$)/
const PLAIN_NAMES = /^\s*import\s+[\w.]+(?:\s+as\s+\w+)?(?:\s*,\s*[\w.]+(?:\s+as\s+\w+)?)*\s*(?:#.*)?$/
const ENDS = /\)|\bfrom\s*['"]/
// A backslash continues a line of Python.
const ENDS_LINE = /$(?<!\\\s*)/

/** Replaces the lines of import statements with empty ones. */
export function withoutImports(lines: readonly string[]): string[] {
  let end: RegExp | undefined
  const unlessEnded = (by: RegExp, line: string) => (by.test(line) ? undefined : by)
  return lines.map((line) => {
    if (end) end = unlessEnded(end, line)
    else if (FROM_IMPORT.test(line)) end = unlessEnded(line.includes('(') ? ENDS : ENDS_LINE, line)
    else if (IMPORT.test(line)) end = !/['"]/.test(line) && !PLAIN_NAMES.test(line) ? ENDS : undefined
    else return line
    return ''
  })
}

/** The start of a declaration like `const { place } = require('./orders')`. */
export const REQUIRED = /(?:const|let|var)\s+(?:[\w$]+|\{[^{}]*\})\s*=\s*require\(/g

/** Returns all words in the import statements and `require` declarations of a text. */
export function importedWords(lines: readonly string[]): Set<string> {
  const code = withoutImports(lines)
  const imports = lines.filter((line, at) => line !== code[at])
  const required = code.some((line) => line.includes('require(')) ? code.join('\n').match(REQUIRED) : undefined
  return new Set([...imports, ...(required ?? [])].join('\n').match(/[\w$]+/g))
}
