import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { once } from '../../base/once.ts'
import type { Declared, FunctionRef } from '../../packs/contract.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { type Body, bodiesAround, bodiesOf } from '../text/bodies.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'
import { functionKey } from './links.ts'

/** What a change did to its code. */
export interface Touched {
  /** By reviewed file, the numbers of its added lines, without comments. */
  lines: ReadonlyMap<string, ReadonlySet<number>>
  /** By reviewed file, the numbers of the lines right above which code was taken away. */
  cuts: ReadonlyMap<string, ReadonlySet<number>>
  /** By their keys, the functions that all this belongs to. */
  functions: ReadonlyMap<string, FunctionRef>
}

const NO_CODE = /^[\s()[\]{};,]*$/
const DECORATOR = /^\s*@/
const MOST_DECORATOR_LINES = 5

export function touchedBy({
  reviewed,
  findings,
  seeChange,
}: Pick<Run, 'reviewed' | 'findings' | 'seeChange'>): Touched {
  const found = reviewed.map((file) =>
    findings.keep(`touched ${file.path}`, () => {
      seeChange(file.path)
      return touchedIn(file)
    }),
  )
  const gone = found.map((each) => each.gone).join('\n')
  const goneWords = new Set(found.flatMap((each) => each.goneWords))
  const functions = new Map<string, FunctionRef>()
  for (const [at, { path, content }] of reviewed.entries()) {
    const { names, whole } = found[at]!
    for (const fn of names) functions.set(functionKey({ file: path, fn }), { file: path, fn })
    const lines = once(() => content.split('\n'))
    // What was only moved here does what it did elsewhere.
    for (const { name, line, end } of whole.filter((fn) => goneWords.has(memberName(fn.name))))
      if (gone.includes(codeOf(lines().slice(line - 1, end - 1))))
        functions.delete(functionKey({ file: path, fn: name }))
  }
  const byPath = <T>(of: (each: TouchedFile) => T) => new Map(reviewed.map(({ path }, at) => [path, of(found[at]!)]))
  return { lines: byPath(({ added }) => added), cuts: byPath(({ cut }) => cut), functions }
}

// `export` in front, blanks and quotes, and a comma before a bracket that closes
const FORM = /^[ \t]*export\s+(?:default\s+)?|[\s;'"`]+|,(?=\s*[)\]}])/gm

/** Code without what only gives it its form. */
const codeOf = (lines: readonly string[]): string =>
  lines
    .filter((line) => !COMMENT_LINE.test(line))
    .join('\n')
    .replace(FORM, '')

const linesOn = (lines: readonly DiffLine[], side: DiffLine['t']): string[] =>
  lines.flatMap(({ t, text }) => (t === side ? text : []))

/** Lines that were taken away, with those that took their place, and the code that they are. */
interface Edit {
  lines: readonly DiffLine[]
  before: string
  after: string
}

function editsIn({ lines }: DiffHunk): Edit[] {
  // Where much got another form, a line that stayed by chance stands between what was there and what it became.
  const sides = (['-', '+'] as const).map((side) =>
    codeOf(lines.flatMap(({ t, text }) => (t === side || t === ' ' ? text : []))),
  )
  const [was = '', is = ''] = sides
  if (was === is) return [{ lines, before: was, after: is }]
  const edits: Edit[] = []
  for (let start = 0; start < lines.length; start++) {
    let end = start
    while (end < lines.length && lines[end]!.t !== ' ') end++
    const edit = lines.slice(start, end)
    const before = codeOf(linesOn(edit, '-'))
    if (before) edits.push({ lines: edit, before, after: codeOf(linesOn(edit, '+')) })
    start = end
  }
  return edits
}

const DECLARES = /^(?:async)?(?:def|function)\w+\(/
const DEFAULT = /=[^,()=>]*(?=[,)])/g

/** Whether code has only another form, or a parameter got a default: those who called it before notice nothing. */
const doesTheSame = ({ before, after }: Edit): boolean =>
  before === after || (DECLARES.test(after) && before === after.replace(DEFAULT, ''))

const linesDoing = (hunks: readonly DiffHunk[], edits: readonly Edit[]): Set<DiffLine> => {
  const same = new Set(edits.flatMap((edit) => (doesTheSame(edit) ? edit.lines : [])))
  const isDoing = (line: DiffLine) =>
    line.t !== ' ' && !!line.text.trim() && !COMMENT_LINE.test(line.text) && !same.has(line)
  return new Set(hunks.flatMap(({ lines }) => lines.filter(isDoing)))
}

/** The lines of a diff that do something: neither comments nor what only got another form. */
export const doingLines = (hunks: readonly DiffHunk[]): Set<DiffLine> => linesDoing(hunks, hunks.flatMap(editsIn))

/** What the change did to one file. */
interface TouchedFile {
  added: ReadonlySet<number>
  cut: ReadonlySet<number>
  names: ReadonlySet<string>
  /** The functions that are new here from their first line to their last. */
  whole: readonly Body[]
  /** The code that was taken away and not replaced, and the words in it. */
  gone: string
  goneWords: readonly string[]
}

function touchedIn({ hunks, content, fns }: ChangedFile): TouchedFile {
  const text = content.split('\n')
  const bodies = once(() => bodiesOf(text, fns))
  const [added, cut, names] = [new Set<number>(), new Set<number>(), new Set<string>()]
  const touch = (touched: readonly string[]) => {
    for (const name of touched) names.add(name)
  }
  const edits = hunks.flatMap(editsIn)
  const doing = linesDoing(hunks, edits)
  for (const hunk of hunks) {
    let next = hunk.newStart
    for (const line of hunk.lines) {
      if (line.newNo) next = line.newNo + 1
      if (!doing.has(line)) continue
      if (line.t === '+' && line.newNo) added.add(line.newNo)
      if (NO_CODE.test(line.text)) continue
      if (line.t === '+') touch(ownersOf(text, bodies(), next - 1))
      else {
        cut.add(next)
        touch(bodiesAround(bodies())(next).flatMap((fn) => (fn.line < next ? fn.name : [])))
      }
    }
  }
  const isWhole = ({ line, end }: Body) => added.has(line) && added.has(end - 1)
  const gone = edits.filter(({ before, after }) => before.length > after.length)
  return {
    added,
    cut,
    names,
    whole: names.size > 0 ? bodies().filter(isWhole) : [],
    gone: gone.map(({ before }) => before).join('\n'),
    goneWords: gone.flatMap(
      ({ lines }) =>
        linesOn(lines, '-')
          .join('\n')
          .match(/[\w$]+/g) ?? [],
    ),
  }
}

/** Whether the change did something between two lines. */
export function isTouched({ lines, cuts }: Touched, path: string, start: number, end: number): boolean {
  const among = (numbers: ReadonlySet<number> | undefined, after: number, before: number) =>
    !!numbers && [...numbers].some((line) => line > after && line < before)
  return among(lines.get(path), start - 1, end) || among(cuts.get(path), start, end)
}

/**
 * The functions that a line belongs to: a decorator is part of the one below it, and what stands in a function within another
 * belongs to both.
 */
export function ownersOf(lines: readonly string[], fns: readonly Body[], line: number): string[] {
  const below = isDecorator(lines[line - 1] ?? '') ? decorated(fns, line) : undefined
  const around = bodiesAround(fns)(line).map(({ name }) => name)
  return below ? [below.name, ...around] : around
}

/** The function under a decorator. */
export const decorated = (fns: readonly Declared[], line: number): Declared | undefined =>
  fns.find((fn) => fn.line > line && fn.line <= line + MOST_DECORATOR_LINES)

export const isDecorator = (line: string): boolean => DECORATOR.test(line)
