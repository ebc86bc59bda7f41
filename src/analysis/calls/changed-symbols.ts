import type { ImpactUse } from '../../../common/records/findings.ts'
import type { Declared } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { type ChangedFile, enclosingFn } from '../reading/run.ts'
import { shortName } from './called-names.ts'

/** What became of a changed file's names: edited inside, gone, or called with other parameters. */
export type ChangedSymbols = ReadonlyMap<string, ImpactUse['why']>

const MOST_PARAMETER_LINES = 8
const GO_RECEIVER = /^func\s*\([^)]*\)/

/** The names of a file that a change touched, by its texts before and after. */
export function changedSymbols(
  { path, hunks }: Pick<ChangedFile, 'path' | 'hunks'>,
  before: string,
  after: string,
): ChangedSymbols {
  const [old, now] = [spansOf(path, before), spansOf(path, after)]
  const names = new Set(now.all.map(({ name }) => name))
  const found = new Map<string, ImpactUse['why']>()
  for (const { t, text, oldNo = 0, newNo = 0 } of hunks.flatMap(({ lines }) => lines)) {
    if (t === ' ' || !text.trim()) continue
    const name = t === '+' ? enclosingFn(now.all, newNo) : enclosingFn(old.all, oldNo)
    if (name && names.has(name)) found.set(name, 'changed')
  }
  for (const { name } of old.all) if (!names.has(name)) found.set(name, 'removed')

  const declared = new Set([...old.declarations, ...now.declarations].map(({ name }) => name))
  const symbols = new Map<string, ImpactUse['why']>()
  for (const [name, change] of found) {
    // A reader may take a macro or a constant in capitals for a function.
    if (name === 'constructor' || (/^[A-Z_]+$/.test(name) && !declared.has(name))) continue
    const why = change === 'changed' && takesOthers(name, old, now) ? 'params' : change
    const known = symbols.get(shortName(name))
    if (!known || known === 'changed' || why !== 'changed') symbols.set(shortName(name), why)
  }
  return symbols
}

interface Spans {
  lines: readonly string[]
  functions: readonly Declared[]
  declarations: readonly Declared[]
  /** Both by line. */
  all: readonly Declared[]
}

function spansOf(path: string, text: string): Spans {
  const reader = languageOf(path)
  const [functions, declarations] = [reader.functions(text), reader.declarations(text)]
  const all = [...functions, ...declarations].sort((a, b) => a.line - b.line)
  return { lines: text.split('\n'), functions, declarations, all }
}

function takesOthers(name: string, old: Spans, now: Spans): boolean {
  const [before, after] = [old, now].map(({ functions }) => functions.find((fn) => fn.name === name))
  return !!before && !!after && paramsAt(old.lines, before.line) !== paramsAt(now.lines, after.line)
}

/** The parameter list of the function that starts at a line, without blanks; '' when it is too long to tell. */
export function paramsAt(lines: readonly string[], line: number): string {
  const text = lines
    .slice(line - 1, line - 1 + MOST_PARAMETER_LINES)
    .join(' ')
    .replace(GO_RECEIVER, '')
  const start = text.indexOf('(')
  let depth = 0
  for (let at = start; at !== -1 && at < text.length; at++) {
    if (text[at] === '(') depth++
    else if (text[at] === ')' && --depth === 0) return text.slice(start, at + 1).replace(/\s/g, '')
  }
  return ''
}
