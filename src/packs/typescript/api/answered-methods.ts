import { codeOf, partsBetween } from '../../shared/code.ts'
import { linesOf } from '../lines.ts'
import { METHODS } from './exported.ts'

const NAMES = [...METHODS].join('|')
// `req.method === 'GET'`, `getMethod(event) !== 'POST'`, `method.toLowerCase() === 'put'`
const COMPARED = new RegExp(
  String.raw`\b(?:m|getM)ethod\b(?:\(\w*\))?(?:\??\.to\w+Case\(\))?\s*([!=])==?\s*(['"\x60])(${NAMES}|${NAMES.toLowerCase()})\2`,
  'g',
)
const CASE = new RegExp(String.raw`\b(case)\s+(['"])(${NAMES})\2\s*:`, 'g')
const SWITCH = /\bswitch\s*\([^()]*method\b/i
// `if (!['GET', 'POST'].includes(req.method))`, `assertMethod(event, 'POST')`, `export default only(['POST'], place)`
const LISTED =
  /\[([^[\]]*)\]\.includes\(\s*[\w$.]*method\b|\bassertMethod\(\s*\w+,([^()]*)\)|\bexport\s+default\s+[\w$.]+\(\s*(\[[^[\]]*\]|['"][A-Z]+['"])/gi
const QUOTED = new RegExp(`(?<=['"])(?:${NAMES})(?=['"])`, 'g')
// `answer(req, res, { GET: list, POST: place })`, `export default answer({ get: list })`
const TABLE = new RegExp(
  String.raw`[(,]\s*\{\s*(?:${NAMES})\s*[:,(}]|\bexport\s+default\s+[\w$.]+\(\s*\{\s*(?:${NAMES.toLowerCase()})\s*[:,(}]`,
)
const REFUSES = /\b405\b|method.?not.?allowed|['"]Allow['"]/i

/** Returns the methods to which a handler of all requests restricts itself; only "ALL" if there are none. */
export function answeredMethods(text: string): string[] {
  const { bare } = codeOf(text, 'script')
  const all = (pattern: RegExp) => [...text.matchAll(pattern)].filter(({ index }) => bare[index] !== ' ')
  const compared = [...all(COMPARED), ...(SWITCH.test(text) ? all(CASE) : [])]
  const listed = [...all(LISTED).flatMap(([list]) => list.match(QUOTED) ?? []), ...methodsInTable(text)]
  const last = Math.max(...compared.map(({ index }) => index))
  const isRestricted =
    listed.length > 0 ||
    compared.some(([, sign]) => sign === '!') ||
    (compared.length > 0 && (REFUSES.test(text) || !continues(linesOf(bare), bare.slice(0, last).split('\n').length)))
  const names = isRestricted ? [...compared.map(([, , , name = '']) => name.toUpperCase()), ...listed] : []
  // Browsers send such a request before others.
  const own = names.filter((name) => name !== 'OPTIONS')
  return own.length > 0 ? [...new Set(own)] : names.length > 0 ? ['OPTIONS'] : ['ALL']
}

/** Returns the methods of an object with a function for each. */
function methodsInTable(text: string): string[] {
  const code = codeOf(text, 'script')
  const table = TABLE.exec(code.bare)
  const start = table ? table.index + table[0].indexOf('{') : -1
  const end = code.pair.get(start)
  if (end === undefined) return []
  const names = partsBetween(code, start + 1, end).map((part) => /^(?:async\s+)?(\w*)/.exec(part)![1]!.toUpperCase())
  return names.filter((name) => METHODS.has(name))
}

const indentOf = (text: string): number => text.search(/\S|$/)

/** Whether a function runs code for other methods behind the last condition, which is on this line. */
function continues(lines: readonly string[], line: number): boolean {
  const indent = indentOf(lines[line - 1]!)
  // In `bare`, the text of a template with several lines isn't indented.
  const next = lines.slice(line).filter((each) => each.trim() && !each.startsWith('~') && indentOf(each) <= indent)
  const after = /^\s*\}\s*$/.test(next[0] ?? '') && indentOf(next[0]!) === indent ? next[1] : next[0]
  return !/^\s*\}(?!\s*else)/.test(after ?? '}')
}
