import type { Declared } from '../../packs/contract.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { withoutImports } from './import-lines.ts'

// Each begins where a word does: a text may hold words of a megabyte, and as many of them in a row.
const OWNERS = '((?:[\\w$]+\\s*(?:\\([^()]*\\)\\s*)?[?!]?\\.\\s*){0,6})'
const CALLED = new RegExp(`(?<![\\w$])${OWNERS}([\\w$]+)(?=(?:<[^<>()\\n]*>)?\\()`, 'g')
const HANDED_OVER = new RegExp(`[(,]\\s*${OWNERS}([\\w$]+)(?=\\s*[,)])`, 'g')

export interface CalledName {
  name: string
  /** What stands before its dots: `this` and `orders` for `this.orders.place()`; "()" is more than names and simple calls. */
  owners: readonly string[]
}

const BOUND = /\.bind\([^()]*\)/g
// `'GET, POST, OPTIONS'` and `"see place()"` would look like calls.
const STRING = /'[^'\n]*'|"[^"\n]*"/g
export const withoutStrings = (code: string): string => code.replace(STRING, "''")

/** The names that a piece of code calls, or hands to others who call them. */
export function calledNames(code: string): CalledName[] {
  const piece = withoutStrings(code.includes('.bind(') ? code.replace(BOUND, '') : code)
  return [...piece.matchAll(CALLED), ...piece.matchAll(HANDED_OVER)].map(({ 1: owners = '', 2: name = '', index }) => ({
    name,
    owners: [
      // `{ ...totals(order) }` calls a plain name.
      ...(piece[index - 1] === '.' && piece.slice(index - 3, index) !== '...' ? ['()'] : []),
      ...(owners.replace(/\([^()]*\)/g, '').match(/[\w$]+/g) ?? []),
    ],
  }))
}

export interface Piece {
  /** Its function; null for what stands outside of all. */
  from: string | null
  piece: string
  /** The line after it. */
  end: number
}

/** A function's code without its own name, which would look like a call. */
export function functionCode(lines: readonly string[], { name, line, end }: Declared & { end: number }): string {
  const first = lines[line - 1] ?? ''
  const own = memberName(name)
  let at = first.indexOf(own)
  while (at !== -1 && /[\w$]/.test((first[at - 1] ?? '') + (first[at + own.length] ?? '')))
    at = first.indexOf(own, at + 1)
  const start = at === -1 ? first : first.slice(0, at) + first.slice(at + own.length)
  return [start, ...lines.slice(line, end - 1)].join('\n')
}

/** Cuts a file into what stands before its functions, without the imports, and what each function holds. */
export function piecesOf(content: string, fns: readonly Declared[]): Piece[] {
  const lines = content.split('\n')
  const start = fns[0]?.line ?? lines.length + 1
  const head = withoutImports(lines.slice(0, start - 1)).join('\n')
  const bodies = fns.map(({ name, line }, at) => {
    const end = Math.max(line + 1, fns[at + 1]?.line ?? lines.length + 1)
    return { from: name, piece: functionCode(lines, { name, line, end }), end }
  })
  return [{ from: null, piece: head, end: start }, ...bodies]
}
