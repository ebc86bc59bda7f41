import type { ImpactUse } from '../../../common/records/findings.ts'
import { type Declared, quoted } from '../../packs/contract.ts'
import { functionsOf, languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'
import { ownersOf } from '../calls/changed-functions.ts'
import type { ChangedFile } from '../reading/run.ts'
import { bodiesOf } from '../text/bodies.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'
import { withoutForm } from '../text/edits.ts'
import { type Incompatibility, incompatibilities } from './parameters.ts'

/** What became of a name: edited inside, gone, or called with other parameters. */
export interface ChangedSymbol {
  why: ImpactUse['why']
  /** What no longer suits callers; several lists when functions share the name, and a call means one of them. */
  misfits?: readonly (readonly Incompatibility[])[]
}

/** By the names of a changed file that others can use. */
export type ChangedSymbols = ReadonlyMap<string, ChangedSymbol>

const MOST_PARAMETER_LINES = 40
const MOST_OF_ONE_NAME = 50
const GO_RECEIVER = /^func\s*\([^)]*\)/

/** The names of a file that others can use and that a change touched, by its texts before and after. */
export function changedSymbols(
  { path, hunks, fns }: Pick<ChangedFile, 'path' | 'hunks'> & Partial<Pick<ChangedFile, 'fns'>>,
  before: string,
  after: string,
): ChangedSymbols {
  const [old, now] = [spansOf(path, before), spansOf(path, after, fns)]
  const names = new Set([...now.all.map(({ name }) => name), ...(now.shared ?? [])])
  const found = new Map<string, ImpactUse['why']>()
  for (const { t, text, oldNo = 0, newNo = 0 } of withoutForm(hunks).flatMap(({ lines }) => lines)) {
    if (t === ' ' || !text.trim() || COMMENT_LINE.test(text)) continue
    for (const name of t === '+' ? now.ownersOf(newNo) : old.ownersOf(oldNo))
      if (names.has(name)) found.set(name, 'changed')
  }
  for (const { name } of old.all)
    if (!names.has(name)) found.set(name, isInherited(before, memberName(name)) ? 'changed' : 'removed')

  const declared = new Set([...old.declarations, ...now.declarations].map(({ name }) => name))
  const symbols = new Map<string, ChangedSymbol>()
  for (const [name, change] of found) {
    // A reader may take a macro or a constant in capitals for a function.
    if (name === 'constructor' || (/^[A-Z_]+$/.test(name) && !declared.has(name))) continue
    if (old.shared && !old.shared.has(name) && !now.shared?.has(name)) continue
    const misfits = change === 'changed' ? misfitsBetween(path, name, old, now) : []
    const symbol: ChangedSymbol = misfits.length > 0 ? { why: 'params', misfits } : { why: change }
    const namesake = symbols.get(memberName(name))
    if (!namesake || namesake.why === 'changed' || symbol.why !== 'changed') symbols.set(memberName(name), symbol)
  }
  return symbols
}

/** Whether a text has a method of this name that calls the inherited one: callers get that when the method is removed. */
const isInherited = (text: string, name: string): boolean =>
  new RegExp(`\\bsuper(?:\\([^()]*\\))?\\.${quoted(name)}\\(`).test(text)

interface Spans {
  text: string
  lines: readonly string[]
  functions: readonly Declared[]
  declarations: readonly Declared[]
  all: readonly Declared[]
  /** The functions that a line belongs to, or else the declaration. */
  ownersOf(line: number): string[]
  /** What others can use, when that isn't everything. */
  shared: ReadonlySet<string> | undefined
}

function spansOf(path: string, text: string, functions = functionsOf(text, path)): Spans {
  const reader = languageOf(path)
  const declarations = reader.declarations(text)
  const lines = text.split('\n')
  const [bodies, others] = [bodiesOf(lines, functions), bodiesOf(lines, declarations)]
  const shared = reader.shared && new Set(reader.shared(text, functions))
  return {
    text,
    lines,
    functions,
    declarations,
    all: [...functions, ...declarations],
    ownersOf: (line) => {
      const owners = ownersOf(lines, bodies, line)
      return owners.length > 0 ? owners : ownersOf(lines, others, line)
    },
    shared,
  }
}

/** What became unsuitable for the callers of a name; nothing when one of its functions still takes what one took before. */
function misfitsBetween(path: string, name: string, old: Spans, now: Spans): Incompatibility[][] {
  const [before = [], after = []] = [old, now].map(({ functions, lines, text }) =>
    functions
      .filter((fn) => fn.name === name)
      .slice(0, MOST_OF_ONE_NAME)
      .map((fn) => ({ list: listAt(lines, fn.line), text, isComponent: /^[A-Z]/.test(name) })),
  )
  // A list that can't be read whole tells nothing.
  if (![...before, ...after].every(({ list }) => list)) return []
  const misfits = before.flatMap((was) => after.map((is) => incompatibilities(was, is, languageOf(path).id)))
  return misfits.every((list) => list.length > 0) ? misfits : []
}

// `getOrder = cache(async (id) => …)`: what comes out is called like what went in.
const CALLED_ALIKE =
  /^[^(\n]*=\s*(?:\w+\.)?(?:\w*[cC]ache|memo|memoize|once|debounce|throttle|useCallback)\s*(?:<[^()]*>)?\(\s*(?:async\b\s*)?(?:function\b[\s\w]*)?(?=\()/

/** The parameter list of the function that starts at a line; '' when it can't be told. */
function listAt(lines: readonly string[], line: number): string {
  const text = lines
    .slice(line - 1, line - 1 + MOST_PARAMETER_LINES)
    .join('\n')
    .replace(GO_RECEIVER, '')
    .replace(CALLED_ALIKE, '')
  const { all = '', after = '' } = parenthesesAt(text, 0) ?? {}
  // A call that makes a function, as in `place = withUser(…)`, has no parameters but arguments.
  return /^\s*(?:[;,)]|$)/.test(after) ? '' : all
}
