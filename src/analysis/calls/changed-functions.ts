import type { Declared, FunctionRef } from '../../packs/contract.ts'
import { COMMENT_LINE } from '../reading/comment-lines.ts'
import { type ChangedFile, enclosingFn } from '../reading/run.ts'
import { functionKey } from './links.ts'

/** What a change added to its code. */
export interface Touched {
  /** By reviewed file, the numbers of its added lines. */
  lines: ReadonlyMap<string, ReadonlySet<number>>
  /** By their keys, the functions that they belong to. */
  functions: ReadonlyMap<string, FunctionRef>
}

const NO_CODE = /^[\s()[\]{};,]*$/
const DECORATOR = /^\s*@/
const MOST_DECORATOR_LINES = 5

export function touchedBy(files: readonly ChangedFile[]): Touched {
  const functions = new Map<string, FunctionRef>()
  const added = files.map(({ path, hunks, content, fns }): [string, Set<number>] => {
    const lines = content.split('\n')
    const numbers = new Set<number>()
    for (const { t, text, newNo } of hunks.flatMap((hunk) => hunk.lines)) {
      if (t !== '+' || !newNo || !text.trim()) continue
      numbers.add(newNo)
      const fn = NO_CODE.test(text) ? undefined : ownerOf(lines, fns, newNo)
      if (fn) functions.set(functionKey({ file: path, fn }), { file: path, fn })
    }
    return [path, numbers]
  })
  return { lines: new Map(added), functions }
}

/** The function that a line belongs to: what stands right above a function is part of it. */
function ownerOf(lines: readonly string[], fns: readonly Declared[], line: number): string | undefined {
  const text = lines[line - 1] ?? ''
  const below = DECORATOR.test(text)
    ? decorated(fns, line)
    : COMMENT_LINE.test(text)
      ? described(lines, fns, line)
      : null
  return below?.name ?? enclosingFn(fns, line)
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
