import type { Declared } from '../../packs/contract.ts'
import { ofLastText } from '../../packs/shared/last-text.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bodiesAround, bodiesOf } from '../text/bodies.ts'
import { COMMENT_LINES } from '../text/comment-lines.ts'
import { withoutImports } from './import-lines.ts'

// No match starts inside a word, and chains are limited. Otherwise, very long words and chains take quadratic time.
const OWNERS = '((?:[\\w$]+\\s*(?:\\([^()]*\\)\\s*)?[?!]?\\.\\s*){0,6})'
const CALLED = new RegExp(`(?<![\\w$])${OWNERS}([\\w$]+)(?=(?:<[^<>()\\n]*>)?\\()`, 'g')
const HANDED_OVER = new RegExp(`[(,]\\s*${OWNERS}([\\w$]+)(?=\\s*[,)])`, 'g')

export interface CalledName {
  name: string
  /** The names before it: `this` and `orders` for `this.orders.place()`. "()" stands for any other expression. */
  owners: readonly string[]
  /** The name is only passed as an argument, so it may be a variable. */
  isArgument?: true
}

const BOUND = /\.bind\([^()]*\)/g
// Strings like `'GET, POST, OPTIONS'` and comments like `// place(order)` would look like calls.
const STRING = /'[^'\n]*'|"[^"\n]*"/g
export const codeWithoutText = (code: string): string => code.replace(COMMENT_LINES, '').replace(STRING, "''")

/** Returns the names that code calls or passes as arguments. */
export function calledNames(code: string): CalledName[] {
  const piece = codeWithoutText(code.includes('.bind(') ? code.replace(BOUND, '') : code)
  const named = ({ 1: owners = '', 2: name = '', index }: RegExpExecArray): CalledName => ({
    name,
    owners: [
      // The dots of `{ ...totals(order) }` are no member access.
      ...(piece[index - 1] === '.' && piece.slice(index - 3, index) !== '...' ? ['()'] : []),
      ...(owners.replace(/\([^()]*\)/g, '').match(/[\w$]+/g) ?? []),
    ],
  })
  const passed = Array.from(piece.matchAll(HANDED_OVER), (match): CalledName => ({ ...named(match), isArgument: true }))
  return [...Array.from(piece.matchAll(CALLED), named), ...passed]
}

// `const { total } = …`, but neither `total == 1` nor `place(order, quick=True)`
const ASSIGNED = /^[ \t]*(?=[\w$[{])((?:const |let |var )?[\w$ \t,{}[\]:]+)=(?![=>])(.*)/gm
const FUNCTION = /=>|\b(?:function|lambda)\b/
const PARAMETERS = /\b(?:def|function)\s[^()\n]*\(([^()]*)|\(([^()]*)\)\s*=>|\b(?:for|as)[ \t]+(\w+(?:,[ \t]*\w+)*)/g

/** Returns the variables and parameters in a piece of code. They aren't the functions of the same names. */
export const variablesIn = ofLastText((piece): ReadonlySet<string> => {
  const names = new Set<string>()
  // Functions in variables count as functions.
  for (const [, assigned = '', value = ''] of piece.matchAll(ASSIGNED))
    if (!FUNCTION.test(value)) for (const name of assigned.match(/[\w$]+/g) ?? []) names.add(name)
  for (const [, ...lists] of piece.matchAll(PARAMETERS))
    for (const part of lists.join('').split(',')) names.add(/[\w$]+/.exec(part)?.[0] ?? '')
  return names
})

export interface Piece {
  /** The name of the function; null for code outside of functions. */
  from: string | null
  piece: string
  /** The line after it. */
  end: number
}

/** Returns the line that declares a function without its name, which would look like a call. */
export function withoutName(line: string, name: string): string {
  const own = memberName(name)
  let at = line.indexOf(own)
  while (at !== -1 && /[\w$]/.test((line[at - 1] ?? '') + (line[at + own.length] ?? ''))) at = line.indexOf(own, at + 1)
  return at === -1 ? line : line.slice(0, at) + line.slice(at + own.length)
}

/** Returns the code of a function without its own name. */
export const functionCode = (lines: readonly string[], { name, line, end }: Declared & { end: number }): string =>
  [withoutName(lines[line - 1] ?? '', name), ...lines.slice(line, end - 1)].join('\n')

/** Splits a file into its functions and the code around them, without imports. */
export function piecesOf(content: string, fns: readonly Declared[]): Piece[] {
  const lines = content.split('\n')
  const start = fns[0]?.line ?? lines.length + 1
  const head = withoutImports(lines.slice(0, start - 1)).join('\n')
  const bodies = bodiesOf(lines, fns)
  const pieces = fns.flatMap(({ name, line }, at): Piece[] => {
    const next = Math.max(line + 1, fns[at + 1]?.line ?? lines.length + 1)
    const end = Math.min(next, Math.max(line + 1, bodies[at]?.end ?? next))
    const found: Piece[] = [{ from: name, piece: functionCode(lines, { name, line, end }), end }]
    // The rest may belong to an outer function, which may end before the next one starts.
    for (let from = end; from < next; ) {
      const around = bodiesAround(bodies)(from).at(-1)
      const until = Math.min(next, around?.end ?? next)
      const piece = lines.slice(from - 1, until - 1).join('\n')
      if (piece.trim()) found.push({ from: around?.name ?? null, piece, end: until })
      from = until
    }
    return found
  })
  return [{ from: null, piece: head, end: start }, ...pieces]
}
