import type { Declared } from '../../packs/contract.ts'
import { withoutImports } from './import-lines.ts'

// Each begins where a word does: a text may hold words of a megabyte.
const CALLED = /(?<![\w$])(?:([\w$]+)\.)?([\w$]+)(?=\()/g
const HANDED_OVER = /[(,]\s*(?:([\w$]+)\.)?([\w$]+)(?=\s*[,)])/g

export interface CalledName {
  name: string
  /** What stands before its dot. */
  owner?: string
}

/** The names that a piece of code calls, or hands to others who call them. */
export const calledNames = (piece: string): CalledName[] =>
  [...piece.matchAll(CALLED), ...piece.matchAll(HANDED_OVER)].map(([, owner, name = '']) => ({ name, owner }))

/** The last part of a function's name: `Place` for the Go method `Service.Place`. */
export const shortName = (fn: string): string => fn.slice(fn.lastIndexOf('.') + 1)

/** Cuts a file into what stands before its functions, without the imports, and what each function holds. */
export function piecesOf(content: string, fns: readonly Declared[]): { from: string | null; piece: string }[] {
  const lines = content.split('\n')
  const head = withoutImports(lines.slice(0, fns[0] && fns[0].line - 1)).join('\n')
  const bodies = fns.map(({ name, line }, at) => {
    // A short function stands whole on its first line.
    const first = lines[line - 1] ?? ''
    const [start, short] = [first.indexOf(shortName(name)), shortName(name).length]
    const rest = lines.slice(line, Math.max(line, (fns[at + 1]?.line ?? Number.POSITIVE_INFINITY) - 1))
    return { from: name, piece: [first.slice(start + short), ...rest].join('\n') }
  })
  return [{ from: null, piece: head }, ...bodies]
}
