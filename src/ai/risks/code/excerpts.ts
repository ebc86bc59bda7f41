import type { Analysis } from '../../../../common/records/analysis.ts'
import type { Atlas } from '../../../../common/records/atlas.ts'
import type { FileKind } from '../../../../common/records/story.ts'
import { isSecretFile } from '../../../base/secrets.ts'
import { notShipped } from '../../files/shipped.ts'
import type { HunksOf } from '../../prompts/patches.ts'
import { citeKey, type LinesSent } from '../../prompts/sent.ts'
import { shownLines } from '../../prompts/shown-lines.ts'
import type { CodeSearch, Lines } from './code-search.ts'

/** Unchanged code for a prompt, and why it is shown. */
export interface Excerpt extends Lines {
  label: string
  /** The lines to show, if not all of them. */
  only?: readonly number[]
  /** Inserted where lines are left out. */
  between?: string
}

export interface ReviewedFiles {
  /** In flow order. */
  order: readonly string[]
  hunks: HunksOf
  kinds: ReadonlyMap<string, FileKind>
  /** Paths of new files. */
  added: ReadonlySet<string>
}

export interface ReviewedChange {
  code: CodeSearch
  analysis: Analysis
  files: ReviewedFiles
  atlas: Atlas | null
}

/** Returns the files that reach users and can't contain secrets. */
export const codeFiles = ({ order }: ReviewedFiles): string[] =>
  order.filter((path) => !notShipped(path) && !isSecretFile(path))

/** A reason to show unchanged code. `find` is only called while there is space left in the prompt. */
export interface Lead {
  /** Why the code is shown. An excerpt may have a more specific label. */
  label: string
  /** Set if the code uses something that the change has altered. */
  isCaller?: true
  find(): (Lines & Partial<Excerpt>)[] | Promise<(Lines & Partial<Excerpt>)[]>
}

interface ShownExcerpt {
  text: string
  sent: LinesSent
  /** Length of the text with its secrets. */
  length: number
}

/** Limits an excerpt to existing lines. Returns undefined if there are none. */
export function clamped<E extends Lines>(excerpt: E, lines: readonly string[]): E | undefined {
  const from = Math.max(excerpt.from, 1)
  const to = Math.min(excerpt.to, lines.length)
  return from <= to ? { ...excerpt, from, to } : undefined
}

/** Leaves out the lines that the diffs in the same prompt show. Returns undefined if no code remains. */
export function withoutShown<E extends Excerpt>(excerpt: E, lines: readonly string[], shown: LinesSent): E | undefined {
  const { file, from, to, only } = excerpt
  if (only) return excerpt
  const rest = range(from, to).filter((line) => !shown.has(citeKey({ file, line })))
  if (rest.length > to - from) return excerpt
  if (!rest.some((line) => /\w/.test(lines[line - 1]!))) return undefined
  return { ...excerpt, only: rest, between: '       (the diffs show the lines between)' }
}

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at)

/** Formats an excerpt of at most `most` lines. Returns undefined if it is longer than `room`. */
export function showExcerpt(
  mark: string,
  { label, file, from, to, only, between }: Excerpt,
  lines: readonly string[],
  room: number,
  most = Number.POSITIVE_INFINITY,
): ShownExcerpt | undefined {
  const numbers = (only ?? range(from, to)).slice(0, most)
  const textWith = (lineAt: (line: number) => string) =>
    [
      `${mark} ${label} · ${file}:${from}-${to}`,
      ...numbers.flatMap((line, at) => [
        ...(between && at > 0 && line > numbers[at - 1]! + 1 ? [between] : []),
        `${`${line}`.padStart(5)}  ${lineAt(line)}`,
      ]),
    ].join('\n')
  const { length } = textWith((line) => lines[line - 1]!)
  if (length > room) return undefined
  const safe = shownLines(lines, from - 1, numbers.at(-1)!)
  return {
    text: textWith((line) => safe[line - from]!),
    sent: new Map(numbers.map((line) => [citeKey({ file, line }), lines[line - 1]!.trim()])),
    length,
  }
}
