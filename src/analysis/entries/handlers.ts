import type { FunctionRef } from '../../../common/records/map.ts'
import { quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { ofLastText } from '../../packs/shared/last-text.ts'
import { isTouched, type Touched, wasMoved } from '../calls/changed-functions.ts'
import { namesOf } from '../calls/names.ts'
import { declaresRenamed, renamedBy } from '../calls/refactored.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { wordsIn } from '../reading/words.ts'
import { endOfBody } from '../text/bodies.ts'
import { linesForOthers } from './method-branches.ts'

/** Returns `ordersController.list` for `orders.list` after `const orders = withErrors(ordersController)`. */
function unwrapped(text: string, [first = '', ...rest]: readonly string[]): string[] {
  const wraps = `\\b(?:const|let|var)\\s+${quoted(first)}\\s*=\\s*[\\w$.]+\\(([\\w$]+)\\)`
  const [, wrapped] = (rest.length > 0 && new RegExp(wraps).exec(text)) || []
  return wrapped ? [wrapped, ...rest] : []
}

/** Returns the function that a handler's name refers to in a route table. `line` is the one that contains the name. */
export function handlerOf(run: Run, file: string, handler: string, line?: number): FunctionRef | undefined {
  const { definitionOf, importedFrom, declarations } = languageOf(file)
  const content = run.textOf(file)
  if (definitionOf) {
    const words = run.known(file, wordsIn)
    // The name may come from another file.
    if (!handler.match(/\w+/g)?.every((word) => words.includes(` ${word} `))) namesOf(run).seeIndex(file)
    return definitionOf(file, content, handler, run.workingFiles, line)
  }
  const parts = handler.replace(/\.as_view\b.*$/s, '').split('.')
  const names = namesOf(run)
  // The file may only re-export the handler: `export { GET } from './orders'`.
  const meant =
    names.meant(file, parts) ??
    names.meant(file, unwrapped(content, parts)) ??
    (parts.length === 1 ? names.origin({ file, fn: parts[0]! }) : undefined)
  if (meant) return meant
  const [first = '', last = first] = [parts[0], parts.at(-1)]
  const from = importedFrom(file, content, first, run.workingFiles)
  if (from) return { file: from, fn: last }
  const own = first === 'this' && parts.length === 2 ? last : first
  if ([...functionsAt(run, file), ...declarations(content)].some(({ name }) => name === own)) return { file, fn: own }
  return undefined
}

interface Definition {
  line: number
  /** The line after it. */
  end: number
  /** All lines of its file. */
  lines: readonly string[]
}

/** Whether the change edits what a handler does for an HTTP method, and doesn't only move it. */
export function handlerTouched(run: Run, handler: FunctionRef, touched: Touched, method: string): boolean {
  const definition = touched.lines.has(handler.file) ? definitionIn(run, handler) : undefined
  if (!definition) return false
  const { line, end, lines } = definition
  if (declaresRenamed(lines[line - 1]!, renamedBy(run)())) return false
  const others = linesForOthers(lines, line, end, method)
  return isTouched(touched, handler.file, line, end, others) && !wasMoved(touched, lines.slice(line - 1, end - 1))
}

// A file may have thousands of handlers.
const linesOf = ofLastText((text): readonly string[] => text.split('\n'))

export function definitionIn(run: Run, { file, fn }: FunctionRef): Definition | undefined {
  const lines = linesOf(run.textOf(file))
  const defines = definingLine(fn)
  const at = lines.findIndex((line) => defines.test(line))
  const line = at === -1 ? functionsAt(run, file).find(({ name }) => name === fn)?.line : at + 1
  return line === undefined ? undefined : { line, end: endOfBody(lines, line), lines }
}

/** Returns a pattern for the line that defines a function, a class or, for `Type.Method`, a Go method. */
export function definingLine(name: string): RegExp {
  const [type, method] = name.split('.').map(quoted)
  const receiver = `\\(\\s*(?:\\w+\\s+)?\\*?${type}(?:\\[[^\\]]*\\])?\\s*\\)`
  if (method) return new RegExp(`^func\\s*${receiver}\\s*${method}(?![\\w$])`)
  const keywords = '(?:(?:async\\s+)?def|class|(?:export\\s+)?(?:async\\s+)?function|func(?:\\s*\\([^)]*\\))?)'
  return new RegExp(`^\\s*${keywords}\\s+${type}(?![\\w$])`)
}
