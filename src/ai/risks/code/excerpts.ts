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
  /** The lines to show, where it isn't all of them. */
  only?: readonly number[]
  /** Said in place of lines between them. */
  between?: string
}

/** The changed files that one review looks at. */
export interface ReviewedFiles {
  /** Their paths, in the order a request runs through them. */
  order: readonly string[]
  hunks: HunksOf
  kinds: ReadonlyMap<string, FileKind>
  /** Those that are new. */
  added: ReadonlySet<string>
}

/** What of a change is reviewed, and what is known around it. */
export interface ReviewedChange {
  code: CodeSearch
  analysis: Analysis
  files: ReviewedFiles
  atlas: Atlas | null
}

/** The files that reach users, and that may be read. */
export const codeFiles = ({ order }: ReviewedFiles): string[] =>
  order.filter((path) => !notShipped(path) && !isSecretFile(path))

/** A reason to show unchanged code. It is followed only while there is room. */
export interface Lead {
  /** Why the code is shown; an excerpt may say more. */
  label: string
  /** The code uses what the change altered. */
  isCaller?: true
  find(): (Lines & Partial<Excerpt>)[] | Promise<(Lines & Partial<Excerpt>)[]>
}

interface ShownExcerpt {
  text: string
  sent: LinesSent
  /** Of the text with its secrets. */
  length: number
}

/** An excerpt as far as its file goes; undefined when there is nothing of it. */
export function clamped<E extends Lines>(excerpt: E, lines: readonly string[]): E | undefined {
  const from = Math.max(excerpt.from, 1)
  const to = Math.min(excerpt.to, lines.length)
  return from <= to ? { ...excerpt, from, to } : undefined
}

/** An excerpt without the lines that the same prompt's diffs show; undefined when they show all of its code. */
export function withoutShown<E extends Excerpt>(excerpt: E, lines: readonly string[], shown: LinesSent): E | undefined {
  const { file, from, to, only } = excerpt
  if (only) return excerpt
  const rest = range(from, to).filter((line) => !shown.has(citeKey({ file, line })))
  if (rest.length > to - from) return excerpt
  if (!rest.some((line) => /\w/.test(lines[line - 1]!))) return undefined
  return { ...excerpt, only: rest, between: '       (the diffs show the lines between)' }
}

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at)

/**
 * An excerpt as prompts show it, behind its mark and with the number of every line; undefined when it is longer than the room.
 * With `most`, only so many of its lines are shown.
 */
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
