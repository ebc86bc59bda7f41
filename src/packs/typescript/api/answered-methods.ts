import { codeOf } from '../../shared/code.ts'
import { linesOf } from '../lines.ts'

const NAME = '(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)'
// `req.method === 'GET'`, `getMethod(event) !== 'POST'`
const COMPARED = new RegExp(
  String.raw`[mM]ethod\b(?:\(\w*\))?(?:\??\.toUpperCase\(\))?\s*([!=])==?\s*(['"\x60])${NAME}\2`,
  'g',
)
const CASE = new RegExp(String.raw`\bcase\s+['"]${NAME}['"]\s*:`, 'g')
const SWITCH = /\bswitch\s*\([^()]*method\b/i
// `if (!['GET', 'POST'].includes(req.method))`, `assertMethod(event, ['GET', 'POST'])`
const LISTED = /\[([^[\]]*)\]\.includes\(\s*[\w$.]*method\b|\bassertMethod\(\s*\w+,\s*([^()]*)\)/gi
// `export default withMethods(['POST'], place)`, `export default answer({ GET: list, POST: place })`
const WRAPPED = /\bexport\s+default\s+[\w$.]+\(\s*(?:\{([^{}]*)\}|\[([^[\]]*)\]|(['"][A-Z]+['"]))/
const KEY = new RegExp(String.raw`(?:^|[,\s])${NAME}(?=\s*[:,])`, 'g')
const QUOTED = new RegExp(String.raw`['"]${NAME}['"]`, 'g')
const REFUSES = /\b405\b|method.?not.?allowed|['"]Allow['"]/i

/** Returns the methods to which a handler of all requests restricts itself; only "ALL" if there are none. */
export function answeredMethods(text: string): string[] {
  const { bare } = codeOf(text, 'script')
  const all = (pattern: RegExp) => [...text.matchAll(pattern)].filter(({ index }) => bare[index] !== ' ')
  const namesIn = (list: string, pattern = QUOTED) => Array.from(list.matchAll(pattern), ([, name = '']) => name)
  const compared = all(COMPARED)
  const cases = SWITCH.test(text) ? all(CASE) : []
  const listed = all(LISTED).flatMap(([, list, asserted]) => namesIn(list ?? asserted ?? ''))
  const [, table, ...lists] = WRAPPED.exec(text) ?? []
  const wrapped = table ? namesIn(table, KEY) : namesIn(lists.join(''))
  const found = [...compared.map(({ 3: name = '' }) => name), ...cases.map(({ 1: name = '' }) => name)]
  const last = Math.max(...[...compared, ...cases].map(({ index }) => index))
  const isRestricted =
    listed.length + wrapped.length > 0 ||
    compared.some(([, sign]) => sign === '!') ||
    (found.length > 0 && (REFUSES.test(text) || !continues(linesOf(bare), bare.slice(0, last).split('\n').length)))
  const names = isRestricted ? [...new Set([...found, ...listed, ...wrapped])] : []
  // Browsers send such a request before others.
  const own = names.filter((name) => name !== 'OPTIONS')
  return own.length > 0 ? own : names.length > 0 ? names : ['ALL']
}

const indentOf = (text: string): number => text.search(/\S|$/)

/** Whether a function runs code for other methods behind the last condition, which is on this line. */
function continues(lines: readonly string[], line: number): boolean {
  const indent = indentOf(lines[line - 1]!)
  const next = lines.slice(line).filter((each) => each.trim() && indentOf(each) <= indent)
  const after = /^\s*\}\s*$/.test(next[0] ?? '') && indentOf(next[0]!) === indent ? next[1] : next[0]
  return !/^\s*\}(?!\s*else)/.test(after ?? '}')
}
