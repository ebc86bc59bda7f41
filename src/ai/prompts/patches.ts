import type { DiffHunk } from '../../../common/records/diff.ts'
import { HIDDEN_FILE, isSecretFile, safeStart } from '../../base/secrets.ts'
import type { Area } from './sent.ts'

/** Files' hunks by their paths. */
export type HunksOf = ReadonlyMap<string, readonly DiffHunk[]>

const PATCH_CHARS = 6000
// So much may be hidden before the place where a text is cut.
const LONGEST_SECRET = 20_000

/** The hunks as prompts show them: without secrets, up to `limit` characters, and not at all for a file that can hold secrets. */
export function patchOf(hunks: readonly DiffHunk[], path: string, limit = PATCH_CHARS): string {
  return isSecretFile(path) ? HIDDEN_FILE : safeStart(linesOf(hunks, limit + LONGEST_SECRET), limit)
}

/** The same with its secrets: for keys and sizes, never for a prompt. */
export function rawPatch(hunks: readonly DiffHunk[], path: string, limit = Number.POSITIVE_INFINITY): string {
  return isSecretFile(path) ? HIDDEN_FILE : linesOf(hunks, limit).slice(0, limit)
}

/** As many whole lines as it takes to have so many characters. */
function linesOf(hunks: readonly DiffHunk[], length: number): string {
  const rows: string[] = []
  let left = length
  for (const { header, lines } of hunks) {
    for (let at = -1; at < lines.length && left > 0; at++) {
      const row = at < 0 ? header : lines[at]!.t + lines[at]!.text
      rows.push(row)
      left -= row.length + 1
    }
  }
  return rows.join('\n')
}

/** What a diff says, without its signs: code that a text names has to be in it. */
export const diffText = (hunks: readonly DiffHunk[]): string =>
  hunks.map(({ header, lines }) => [header, ...lines.map(({ text }) => text)].join('\n')).join('\n')

const MARKED_CHARS = 70_000
const HUNK_CHARS = 3000
export const TOO_LONG = '(too long to include)'

export interface MarkedPatches {
  text: string
  /** The text with its secrets, for keys alone. */
  raw: string
  /** The hunk behind each mark. */
  areas: Area[]
}

/** The files' hunks in this order, each behind its mark, "[H<n>]", on a line of its own. */
export function markedPatches(order: readonly string[], hunksOf: HunksOf, budget = MARKED_CHARS): MarkedPatches {
  const textWith = (show: typeof patchOf) => {
    let nth = 0
    let left = budget
    const bodyOf = (hunk: DiffHunk, path: string) => {
      if (left <= 0) return `${hunk.header}\n${TOO_LONG}`
      const limit = Math.min(HUNK_CHARS, left)
      left -= rawPatch([hunk], path, limit).length
      return show([hunk], path, limit)
    }
    const blocks = order.map((path) =>
      [`### ${path}`, ...(hunksOf.get(path) ?? []).map((hunk) => `[H${nth++}]\n${bodyOf(hunk, path)}`)].join('\n'),
    )
    return blocks.join('\n\n')
  }
  return { text: textWith(patchOf), raw: textWith(rawPatch), areas: areasOf(order, hunksOf) }
}

/** Every hunk in this order: the place of each is the n of its mark. */
export const areasOf = (order: readonly string[], hunksOf: HunksOf): Area[] =>
  order.flatMap((file) => (hunksOf.get(file) ?? []).map((_, hunk) => ({ file, hunk })))
