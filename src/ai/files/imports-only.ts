import type { AnalysisFile } from '../../../common/records/analysis.ts'

const FILES = /\.(?:[cm]?[jt]sx?|py)$/
const PYTHON_FROM = /^from\s+[\w.]+\s+import\b/
// Neither `import()` nor `import.meta`.
const STARTS = [
  /^import\b(?!\s*[.(])/,
  /^export\s+(?:type\s+)?[*{]/,
  PYTHON_FROM,
  /^(?:const|let|var)\s[\w$\s{},:]+=\s*require\(/,
]
const NAMES_MODULE = /\bfrom\s*['"]|^import\s*['"]|\brequire\(\s*['"]/
const WHOLE_IMPORT = /^import\s[\w.,\s]+;?$/
const WHOLE_EXPORT = /^export\b.*\}\s*;?$/
const ENDS = /\bfrom\s*['"]|^\};?$|^\)/
const COMMENT = /^(?:\/\/|\*|\/\*|#)/

export function importsOnly({ path, hunks }: Pick<AnalysisFile, 'path' | 'hunks'>): boolean {
  if (!FILES.test(path)) return false
  let found = false
  for (const { lines } of hunks) {
    let open = false
    for (const { t, text } of lines) {
      const code = text.trim()
      const starts = !open && STARTS.some((start) => start.test(code))
      const isInside = open || starts
      if (starts) open = goesOn(code)
      else if (ENDS.test(code)) open = false
      if (t === ' ' || code === '' || COMMENT.test(code)) continue
      if (!isInside) return false
      found = true
    }
  }
  return found
}

const goesOn = (start: string) =>
  PYTHON_FROM.test(start)
    ? /\(\s*$/.test(start)
    : ![NAMES_MODULE, WHOLE_IMPORT, WHOLE_EXPORT].some((whole) => whole.test(start))
