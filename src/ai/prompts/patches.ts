import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { HIDDEN_FILE, isSecretFile, safeStart } from '../../base/secrets.ts'
import { fairShare } from './fair-share.ts'
import type { Area } from './sent.ts'

/** Files' hunks by their paths. */
export type HunksOf = ReadonlyMap<string, readonly DiffHunk[]>

/** Whether a changed file can hold secrets, also when it got another name. */
export const heldSecrets = ({ path, oldPath = '' }: Pick<AnalysisFile, 'path' | 'oldPath'>): boolean =>
  isSecretFile(path) || isSecretFile(oldPath)

/** Changed files' hunks as prompts may have them: of a file that can hold secrets, only where they are. */
export const hunksOf = (files: readonly Pick<AnalysisFile, 'path' | 'oldPath' | 'hunks'>[]): Map<string, DiffHunk[]> =>
  new Map(files.map((file) => [file.path, heldSecrets(file) ? file.hunks.map(withoutText) : file.hunks]))

const withoutText = (hunk: DiffHunk): DiffHunk => ({
  ...hunk,
  header: `${/^@@.*?@@/.exec(hunk.header)?.[0] ?? ''} ${HIDDEN_FILE}`,
  lines: [],
})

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
export const TOO_LONG = '(too long to include)'
const CUT = '(the rest of this area is left out)'

export interface MarkedPatches {
  text: string
  /** The text with its secrets, for keys alone. */
  raw: string
  /** The hunk behind each mark. */
  areas: Area[]
}

/**
 * The files' hunks in this order, each behind its mark, "[H<n>]", on a line of its own. A long one has the room that the others
 * leave, and says what of it is left out.
 */
export function markedPatches(order: readonly string[], hunksOf: HunksOf, budget = MARKED_CHARS): MarkedPatches {
  const areas = order.flatMap((path) => (hunksOf.get(path) ?? []).map((hunk) => rawPatch([hunk], path).length))
  const share = fairShare(areas, budget)
  const textWith = (show: typeof patchOf) => {
    let nth = 0
    let left = budget
    const bodyOf = (hunk: DiffHunk, path: string) => {
      const size = areas[nth++]!
      // The header may hold a line of the file.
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

/** Every hunk in this order: the place of each is the n of its mark. */
export const areasOf = (order: readonly string[], hunksOf: HunksOf): Area[] =>
  order.flatMap((file) => (hunksOf.get(file) ?? []).map((_, hunk) => ({ file, hunk })))
