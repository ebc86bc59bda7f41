import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { HIDDEN_FILE, isSecretFile, safeStart } from '../../base/secrets.ts'
import { fairShare } from './fair-share.ts'
import type { Area } from './sent.ts'

/** Hunks by file path. */
export type HunksOf = ReadonlyMap<string, readonly DiffHunk[]>

/** Whether a file may contain secrets, under its current or previous name. */
export const heldSecrets = ({ path, oldPath = '' }: Pick<AnalysisFile, 'path' | 'oldPath'>): boolean =>
  isSecretFile(path) || isSecretFile(oldPath)

/** For files that may contain secrets, only the positions of the hunks are kept. */
export const hunksOf = (files: readonly Pick<AnalysisFile, 'path' | 'oldPath' | 'hunks'>[]): Map<string, DiffHunk[]> =>
  new Map(files.map((file) => [file.path, heldSecrets(file) ? file.hunks.map(withoutText) : file.hunks]))

const withoutText = (hunk: DiffHunk): DiffHunk => ({
  ...hunk,
  header: `${/^@@.*?@@/.exec(hunk.header)?.[0] ?? ''} ${HIDDEN_FILE}`,
  lines: [],
})

const PATCH_CHARS = 6000
// How many characters to read beyond the limit, since hiding secrets shortens a text.
const LONGEST_SECRET = 20_000

/** Formats hunks for a prompt, without secrets. The code of files that may contain secrets isn't shown at all. */
export function patchOf(hunks: readonly DiffHunk[], path: string, limit = PATCH_CHARS): string {
  return isSecretFile(path) ? HIDDEN_FILE : safeStart(linesOf(hunks, limit + LONGEST_SECRET), limit)
}

/** Like `patchOf`, but with secrets. Only for cache keys and lengths, never for prompts. */
export function rawPatch(hunks: readonly DiffHunk[], path: string, limit = Number.POSITIVE_INFINITY): string {
  return isSecretFile(path) ? HIDDEN_FILE : linesOf(hunks, limit).slice(0, limit)
}

/** Returns as many whole lines as it takes to reach `length` characters. */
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

/** Returns a diff without its signs, for looking up code names in it. */
export const diffText = (hunks: readonly DiffHunk[]): string =>
  hunks.map(({ header, lines }) => [header, ...lines.map(({ text }) => text)].join('\n')).join('\n')

const MARKED_CHARS = 70_000
export const TOO_LONG = '(too long to include)'
const CUT = '(the rest of this area is left out)'

export interface MarkedPatches {
  text: string
  /** The text with its secrets, only for cache keys. */
  raw: string
  /** The hunks, by the number in their mark. */
  areas: Area[]
}

/** Formats hunks, each below its mark, "[H<n>]". Long ones are cut if the budget requires it. */
export function markedPatches(order: readonly string[], hunksOf: HunksOf, budget = MARKED_CHARS): MarkedPatches {
  const areas = order.flatMap((path) => (hunksOf.get(path) ?? []).map((hunk) => rawPatch([hunk], path).length))
  const share = fairShare(areas, budget)
  const textWith = (show: typeof patchOf) => {
    let nth = 0
    let left = budget
    const bodyOf = (hunk: DiffHunk, path: string) => {
      const size = areas[nth++]!
      // The header may contain a line of the file.
      if (left <= 0) return `${isSecretFile(path) ? HIDDEN_FILE : hunk.header}\n${TOO_LONG}`
      const limit = Math.min(share, left)
      left -= Math.min(size, limit)
      return show([hunk], path, limit) + (size > limit ? `\n${CUT}` : '')
    }
    const blocks = order.map((path) =>
      [`### ${path}`, ...(hunksOf.get(path) ?? []).map((hunk) => `[H${nth}]\n${bodyOf(hunk, path)}`)].join('\n'),
    )
    return blocks.join('\n\n')
  }
  return { text: textWith(patchOf), raw: textWith(rawPatch), areas: areasOf(order, hunksOf) }
}

/** Lists all hunks. The index of each is the number in its mark. */
export const areasOf = (order: readonly string[], hunksOf: HunksOf): Area[] =>
  order.flatMap((file) => (hunksOf.get(file) ?? []).map((_, hunk) => ({ file, hunk })))
