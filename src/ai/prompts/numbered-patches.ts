import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { HIDDEN_FILE, hideInPlace, isSecretFile } from '../../base/secrets.ts'
import { fairShare } from './fair-share.ts'
import { areasOf, type HunksOf, TOO_LONG } from './patches.ts'
import { type Area, citeKey, citeOf, type LinesSent } from './sent.ts'

const BUDGET = 70_000

/** Formats hunks with marks, "[H<n>]", and line numbers that a model can cite. `sent` contains the included lines. */
export function numberedPatches(
  order: readonly string[],
  hunksOf: HunksOf,
  budget = BUDGET,
): { text: string; areas: Area[]; sent: LinesSent } {
  const sent: LinesSent = new Map()
  const shown = order.filter((path) => !isSecretFile(path)).flatMap((path) => hunksOf.get(path) ?? [])
  const share = fairShare(
    shown.map(({ lines }) => lines.reduce((sum, line) => sum + rowOf(line).length + 1, 0)),
    budget,
  )
  let nth = 0
  let left = budget

  const areaOf = (hunk: DiffHunk, file: string) => {
    const mark = `[H${nth++}]`
    if (left <= 0) return `${mark} ${hunk.header}\n${TOO_LONG}`
    const { lines, length } = fitting(hunk.lines, Math.min(share, left))
    for (const line of lines) sent.set(citeKey(citeOf(file, line)), line.text.trim())
    const rest = hunk.lines.slice(lines.length)
    const note = rest.length > 0 ? [leftOut(rest)] : []
    left -= length + note.join('').length
    // Cut between lines, and only then hide secrets: a private key is recognized even without its last lines.
    const texts = hideInPlace(lines.map(({ text }) => text).join('\n')).split('\n')
    const rows = lines.map((line, at) => rowOf({ ...line, text: texts[at]! }))
    return [`${mark} ${/^@@.*?@@/.exec(hunk.header)?.[0] ?? hunk.header}`, ...rows, ...note].join('\n')
  }

  const blocks = order.map((path) => {
    const hunks = hunksOf.get(path) ?? []
    const bodies = isSecretFile(path)
      ? [hunks.map(() => `[H${nth++}]`).join(' '), HIDDEN_FILE]
      : hunks.map((hunk) => areaOf(hunk, path))
    return [`### ${path}`, ...bodies].join('\n')
  })
  return { text: blocks.join('\n\n'), areas: areasOf(order, hunksOf), sent }
}

const rowOf = ({ t, text, oldNo, newNo }: DiffLine): string =>
  t === '-' ? `- (${oldNo ?? ''})| ${text}` : `${t} ${`${newNo ?? ''}`.padStart(4)} | ${text}`

function fitting(lines: readonly DiffLine[], limit: number): { lines: readonly DiffLine[]; length: number } {
  let length = 0
  for (const [at, line] of lines.entries()) {
    const row = rowOf(line).length
    if (length + row > limit) return { lines: lines.slice(0, at), length }
    length += row + (at > 0 ? 1 : 0)
  }
  return { lines, length }
}

function leftOut(lines: readonly DiffLine[]): string {
  const numbers = lines.flatMap(({ newNo }) => newNo ?? [])
  return `(${numbers.length > 0 ? `lines ${numbers[0]}-${numbers.at(-1)}` : 'rest of this area'} left out)`
}
