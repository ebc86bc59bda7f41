import { once } from '../../base/once.ts'
import type { Declared, FunctionRef } from '../../packs/contract.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { endOfBody } from '../text/bodies.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'
import { enclosingFn } from '../text/lines.ts'
import { functionKey } from './links.ts'

/** What a change did to its code. */
export interface Touched {
  /** By reviewed file, the numbers of its added lines. */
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
  const functions = new Map<string, FunctionRef>()
  const lines = new Map<string, ReadonlySet<number>>()
  const cuts = new Map<string, ReadonlySet<number>>()
  for (const file of reviewed) {
    const { path } = file
    const { added, cut, names } = findings.keep(`touched ${path}`, () => {
      seeChange(path)
      return touchedIn(file)
    })
    lines.set(path, added)
    cuts.set(path, cut)
    for (const fn of names) functions.set(functionKey({ file: path, fn }), { file: path, fn })
  }
  return { lines, cuts, functions }
}

function touchedIn({ hunks, content, fns }: ChangedFile) {
  const text = content.split('\n')
  const bodies = once(() => bodiesOf(text, fns))
  const [added, cut, names] = [new Set<number>(), new Set<number>(), new Set<string>()]
  const touch = (touched: readonly string[]) => {
    for (const name of touched) names.add(name)
  }
  for (const hunk of hunks) {
    let next = hunk.newStart
    for (const line of hunk.lines) {
      if (line.newNo) next = line.newNo + 1
      if (line.t === ' ' || !line.text.trim()) continue
      if (line.t === '+' && line.newNo) added.add(line.newNo)
      if (NO_CODE.test(line.text)) continue
      if (line.t === '+') {
        const owners = ownersOf(text, bodies(), next - 1)
        touch(owners.length > 0 ? owners : [enclosingFn(fns, next - 1) ?? []].flat())
      } else if (!COMMENT_LINE.test(line.text)) {
        cut.add(next)
        touch(bodies().flatMap((fn) => (fn.line < next && next < fn.end ? fn.name : [])))
      }
    }
  }
  return { added, cut, names }
}

/** Whether the change did something between two lines; what was taken away counts only above the line where the code ends. */
export function isTouched({ lines, cuts }: Touched, path: string, start: number, end: number, codeEnd = end): boolean {
  const among = (numbers: ReadonlySet<number> | undefined, after: number, before: number) =>
    !!numbers && [...numbers].some((line) => line > after && line < before)
  return among(lines.get(path), start - 1, end) || among(cuts.get(path), start, Math.min(end, codeEnd))
}

interface Body extends Declared {
  /** The line after it. */
  end: number
}

export const bodiesOf = (lines: readonly string[], fns: readonly Declared[]): Body[] =>
  fns.map((fn) => ({ ...fn, end: endOfBody(lines, fn.line) }))

/**
 * The functions that a line belongs to: what stands right above a function is part of it, and what stands in a function within
 * another belongs to both.
 */
export function ownersOf(lines: readonly string[], fns: readonly Body[], line: number): string[] {
  const text = lines[line - 1] ?? ''
  const below = DECORATOR.test(text)
    ? decorated(fns, line)
    : COMMENT_LINE.test(text)
      ? described(lines, fns, line)
      : undefined
  const around = fns.filter((fn) => fn.line <= line && line < fn.end).map(({ name }) => name)
  return below ? [below.name, ...around] : around
}

/** The function under a decorator. */
export const decorated = (fns: readonly Declared[], line: number): Declared | undefined =>
  fns.find((fn) => fn.line > line && fn.line <= line + MOST_DECORATOR_LINES)

export const isDecorator = (line: string): boolean => DECORATOR.test(line)

function described(lines: readonly string[], fns: readonly Declared[], line: number): Declared | undefined {
  let next = line + 1
  while (COMMENT_LINE.test(lines[next - 1] ?? '') || isDecorator(lines[next - 1] ?? '')) next++
  return fns.find((fn) => fn.line === next)
}
