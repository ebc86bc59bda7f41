import type { PaletteItem } from './item.ts'
import { fuzzyScore } from './score.ts'

/** A matching item, with the positions of the query's characters in `primary`. */
export interface Match {
  item: PaletteItem
  hits: readonly number[]
}

interface Ranked extends Match {
  score: number
  /** The position in the list of recently used items, starting at 1. */
  used: number
}

const MOST = 50
const NEVER_USED = 99
const BY_SECOND_TEXT = 8
const DIM = 6
const TYPE_ORDER = { change: 0, file: 1, symbol: 2, command: 3 }
const NO_HITS: readonly number[] = []

/** Returns the 50 best matches, the best one first. */
export function rankItems(items: readonly PaletteItem[], query: string, recent: readonly string[]): Match[] {
  const used = new Map(recent.map((id, at) => [id, at + 1]))
  const all: Ranked[] = []
  // The same without matches whose characters are scattered. Scattered matches only help if there are few others.
  const close: Ranked[] = []
  let tight = 0
  for (const item of items) {
    const main = fuzzyScore(item.primary, query)
    const found = main ?? secondMatch(item, query)
    if (!found) continue
    const score = found.score - (item.dim ? DIM : 0)
    const gaps = main ? gapsIn(main.hits) : undefined
    if (gaps !== undefined && gaps <= 1) tight++
    for (const best of gaps === undefined || gaps <= 2 ? [all, close] : [all]) {
      // This skips most of several thousand items.
      if (best.length === MOST && score < best[MOST - 1]!.score) continue
      keepBest(best, { item, hits: found.hits, score, used: used.get(item.id) ?? NEVER_USED })
    }
  }
  return tight >= 2 ? close : all
}

function secondMatch({ secondary, keywords }: PaletteItem, query: string) {
  if (!secondary && !keywords) return null
  const found = fuzzyScore(`${secondary ?? ''} ${keywords ?? ''}`, query)
  return found && { score: found.score - BY_SECOND_TEXT, hits: NO_HITS }
}

function gapsIn(hits: readonly number[]): number {
  let gaps = 0
  for (let at = 1; at < hits.length; at++) if (hits[at] !== hits[at - 1]! + 1) gaps++
  return gaps
}

/** Inserts a match into the sorted list if it is among the best. Equal matches keep their order. */
function keepBest(best: Ranked[], match: Ranked): void {
  if (best.length === MOST && !isBetter(match, best[MOST - 1]!)) return
  let at = best.length
  while (at > 0 && isBetter(match, best[at - 1]!)) at--
  best.splice(at, 0, match)
  if (best.length > MOST) best.pop()
}

function isBetter(a: Ranked, b: Ranked): boolean {
  if (a.score !== b.score) return a.score > b.score
  if (a.used !== b.used) return a.used < b.used
  return TYPE_ORDER[a.item.type] < TYPE_ORDER[b.item.type]
}
