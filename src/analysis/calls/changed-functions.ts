import { keeping, once } from '../../../common/once.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import type { Declared, FunctionRef } from '../../packs/contract.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { type ChangedFile, functionsAt, type Run, reviewedCode } from '../reading/run.ts'
import { type Body, bodiesAround, bodiesOf, startWithDecorators } from '../text/bodies.ts'
import { COMMENT_ONLY_LINE } from '../text/comment-lines.ts'
import { documentationLines } from '../text/docstrings.ts'
import { addsSetting, codeWithoutForm, editsIn, linesOn, withoutForm } from '../text/edits.ts'
import type { Option } from '../text/token-ranges.ts'
import { classAround, classesOf, methodsIn } from './classes.ts'
import { readersOf } from './constant-readers.ts'
import { withLiterals } from './constants.ts'
import { functionKey } from './links.ts'
import { declaredOn, declaresRenamed, type Renamed, renamedBy, withoutRefactored } from './refactored.ts'
import { replacementsIn } from './replacements.ts'

export interface Touched {
  /** By path: the numbers of added lines, except for comments, and of those that read an edited constant. */
  lines: ReadonlyMap<string, ReadonlySet<number>>
  /** By path: the numbers of lines that follow removed code. */
  cuts: ReadonlyMap<string, ReadonlySet<number>>
  /** By function key: the functions that contain these lines. */
  functions: ReadonlyMap<string, FunctionRef>
  /** By function key: the new options of functions that only changed for the callers that pass them. */
  options: ReadonlyMap<string, readonly Option[]>
  /** Code that was removed or became shorter, without its formatting. */
  gone: string
}

/** Matches lines that don't show which function changed: above a new method, `}` becomes `},`. */
export const BRACKETS = /^[\s()[\]{};,]*$/
const DECORATOR = /^\s*@/
const MOST_DECORATOR_LINES = 5

export function touchedBy(run: Run): Touched {
  const { findings, seeChange } = run
  const code = reviewedCode(run)
  const renamed = renamedBy(run)
  const found = code.map((file) =>
    findings.keep(`touched ${file.path}`, () => {
      seeChange(file.path)
      return touchedIn(withLiterals(run, file), renamed())
    }),
  )
  const gone = found.map((each) => each.gone).join('\n')
  const newNames = new Set(found.flatMap(({ whole }) => whole.map(({ name }) => memberName(name))))
  const goneNames = new Set(found.flatMap(({ goneWords }) => goneWords.filter((word) => newNames.has(word))))
  const goneFunctions = new Set(found.flatMap((each) => each.goneFunctions))
  const replacements = replacementsIn(run)
  const functions = new Map<string, FunctionRef>()
  for (const [at, { path, content, status }] of code.entries()) {
    const { names, whole } = found[at]!
    // Other unchanged code can't call a new function. It may only call another implementation of the same interface.
    const isNew = (fn: string) => status === 'added' && !replacements.has(path) && !goneFunctions.has(memberName(fn))
    for (const fn of names) if (!isNew(fn)) functions.set(functionKey({ file: path, fn }), { file: path, fn })
    const lines = once(() => content.split('\n'))
    // Functions that were only moved here haven't changed.
    for (const { name, line, end } of whole.filter((fn) => goneNames.has(memberName(fn.name))))
      if (wasMoved({ gone }, lines().slice(line - 1, end - 1))) functions.delete(functionKey({ file: path, fn: name }))
  }
  const options = new Map(
    code.flatMap(({ path }, at) =>
      Array.from(found[at]!.options, ([fn, each]) => [functionKey({ file: path, fn }), each] as const),
    ),
  )
  const byPath = <T>(of: (each: TouchedFile) => T) => new Map(code.map(({ path }, at) => [path, of(found[at]!)]))
  return { lines: byPath(({ added }) => added), cuts: byPath(({ cut }) => cut), functions, options, gone }
}

/** Whether the change removes the same code elsewhere. With odd indentation, the lines may lack the end of a body. */
export function wasMoved({ gone }: Pick<Touched, 'gone'>, lines: readonly string[]): boolean {
  const code = codeWithoutForm(lines)
  return code.split('{').length === code.split('}').length && gone.includes(code)
}

interface TouchedFile {
  added: ReadonlySet<number>
  cut: ReadonlySet<number>
  names: ReadonlySet<string>
  /** By function name. */
  options: ReadonlyMap<string, readonly Option[]>
  /** Functions whose first and last lines were added. */
  whole: readonly Body[]
  /** Code that was removed or became shorter, and the distinct words in it. */
  gone: string
  goneWords: readonly string[]
  /** The names of functions that were declared on removed lines. */
  goneFunctions: readonly string[]
}

function touchedIn(file: ChangedFile, renamed: Renamed): TouchedFile {
  const { path, status, hunks, content, fns } = file
  const text = content.split('\n')
  const bodies = once(() => bodiesOf(text, fns))
  const [added, cut, names] = [new Set<number>(), new Set<number>(), new Set<string>()]
  const touch = (touched: readonly string[]) => {
    for (const name of touched) names.add(name)
  }
  const refactored = withoutRefactored(file, withoutForm(file), renamed)
  /** Returns the name of a function that loses a decorator, unless it is removed, too. */
  const undecorated = (lines: readonly DiffLine[], line: DiffLine, next: number): string[] => {
    const fn = losesDecorator(lines, line) === undefined ? undefined : decorated(bodies(), next - 1)
    const isMoved = !!fn && text.slice(startWithDecorators(text, fn.line) - 1, fn.line).includes(line.text)
    return fn && !isMoved ? [fn.name] : []
  }
  const edited = once(() => {
    const sides = (['-', '+'] as const).map((side) => hunks.flatMap(({ lines }) => linesOn(lines, side)))
    return sides.map((lines) => new Set(lines.map((each) => each.trim())))
  })
  const isMovedLine = ({ t, text }: DiffLine) => edited()[t === '+' ? 0 : 1]!.has(text.trim())
  const documentation = once(() => (path.endsWith('.py') ? documentationLines(content) : new Set<number>()))
  for (const hunk of refactored.hunks) {
    let next = hunk.newStart
    let level = Infinity
    for (const line of hunk.lines) {
      if (line.newNo) next = line.newNo + 1
      level = line.t === '-' && line.text.trim() ? Math.min(level, indentOf(line.text)) : line.newNo ? Infinity : level
      if (line.t === ' ' || !line.text.trim() || COMMENT_ONLY_LINE.test(line.text)) continue
      if (line.t === '+' && line.newNo) added.add(line.newNo)
      if (BRACKETS.test(line.text) || addsSetting(line, hunk) || declaresRenamed(line.text, renamed)) continue
      const place = line.t === '+' ? next - 1 : next
      const isOutside = status !== 'added' && bodiesAround(bodies())(place).length === 0
      for (const reader of isOutside && !isMovedLine(line) ? readersOf(text, place, line.t === '-') : []) {
        if (documentation().has(reader)) continue
        added.add(reader)
        touch(bodiesAround(bodies())(reader).map(({ name }) => name))
      }
      if (line.t === '+') touch(ownersOf(text, bodies(), next - 1))
      else {
        const at = placeOfCut(text, bodies(), next, level)
        cut.add(at)
        touch(bodiesAround(bodies())(at).flatMap((fn) => (fn.line < at ? fn.name : [])))
        const decorated = undecorated(hunk.lines, line, next)
        touch(decorated)
        // The class or route below is no longer the same.
        if (decorated.length > 0 || losesDecorator(hunk.lines, line)?.includes('class ')) added.add(next)
      }
    }
  }
  const isWhole = ({ line, end }: Body) => {
    let last = end - 1
    // In Python, blank lines follow.
    while (last > line && !text[last - 1]?.trim()) last--
    return added.has(line) && added.has(last)
  }
  const gone = hunks.flatMap(editsIn).filter(({ before, after }) => before.length > after.length)
  const removed = gone.flatMap(({ lines }) => linesOn(lines, '-'))
  // The rest of a file that has moved away may have been copied to its old folder.
  const left = status === 'renamed' ? text.filter((_, at) => !added.has(at + 1)) : []
  return {
    added,
    cut,
    names,
    options: refactored.options,
    whole: names.size > 0 ? bodies().filter(isWhole) : [],
    gone: [...gone.map(({ before }) => before), codeWithoutForm(left)].join('\n'),
    goneWords: [...new Set([...removed, ...left].join('\n').match(/[\w$]+/g))],
    goneFunctions: [...hunks.flatMap(({ lines }) => linesOn(lines, '-')), ...left].flatMap(
      (line) => declaredOn(line) ?? [],
    ),
  }
}

/** Returns the line that a removed decorator was for, unless it is removed, too; '' if the diff doesn't contain it. */
function losesDecorator(lines: readonly DiffLine[], line: DiffLine): string | undefined {
  if (!isDecorator(line.text)) return undefined
  const after = lines.slice(lines.indexOf(line)).find((each) => !isDecorator(each.text))
  return after?.t === '-' ? undefined : (after?.text ?? '')
}

const indentOf = (text: string): number => text.search(/\S|$/)

/**
 * Returns the line that follows removed code. `level` is the smallest indentation of that code: at the level of the
 * function above, it was the next function, and the blank lines in between don't belong to either.
 */
function placeOfCut(text: readonly string[], bodies: readonly Body[], next: number, level: number): number {
  const above = bodiesAround(bodies)(next).findLast((fn) => fn.line < next)
  if (!above || level > indentOf(text[above.line - 1] ?? '')) return next
  const code = text.findIndex((line, at) => at >= next - 1 && line.trim())
  return code === -1 ? text.length + 1 : code + 1
}

/** Returns a function for the classes whose methods of a name were changed; empty if it isn't a method. */
export function changedOwners(touched: Touched, run: Run): (ref: FunctionRef) => string[] {
  const linesAt = keeping((path) => run.textOf(path).split('\n'))
  return ({ file, fn }) => {
    if (!run.known(file, methodsIn).some(([name]) => name === fn)) return []
    const same = functionsAt(run, file).filter(({ name }) => name === fn)
    const lines = linesAt(file)
    const changed = bodiesOf(lines, same)
      .filter(({ line, end }) => isTouched(touched, file, line, end))
      .map(({ line }) => classAround(classesOf(lines), line))
    // A function outside of classes may have the same name.
    return changed.includes(undefined) ? [] : changed.flatMap((owner) => owner ?? [])
  }
}

/** Whether the change adds or removes code between two lines, except for some. `end` is exclusive. */
export function isTouched(
  { lines, cuts }: Touched,
  path: string,
  start: number,
  end: number,
  except?: ReadonlySet<number>,
): boolean {
  const among = (numbers: ReadonlySet<number> | undefined, first: number) => {
    if (numbers?.size)
      for (let line = first; line < end; line++) if (numbers.has(line) && !except?.has(line)) return true
    return false
  }
  return among(lines.get(path), start) || among(cuts.get(path), start + 1)
}

/** Returns the names of all functions around a line. A decorator belongs to the function below it. */
export function ownersOf(lines: readonly string[], fns: readonly Body[], line: number): string[] {
  const below = isDecorator(lines[line - 1] ?? '') ? decorated(fns, line) : undefined
  const around = bodiesAround(fns)(line).map(({ name }) => name)
  return below ? [below.name, ...around] : around
}

/** Returns the function below a decorator. */
export const decorated = (fns: readonly Declared[], line: number): Declared | undefined =>
  fns.find((fn) => fn.line > line && fn.line <= line + MOST_DECORATOR_LINES)

export const isDecorator = (line: string): boolean => DECORATOR.test(line)
