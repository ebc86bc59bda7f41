/** Returns the index in `is` of each line of `was`, or -1. The order of the lines stays the same. */
export function pairLines(was: readonly string[], is: readonly string[]): Int32Array {
  const places = new Int32Array(was.length).fill(-1)
  pairRange(was, is, { from: 0, to: was.length, nowFrom: 0, nowTo: is.length }, places)
  return places
}

/** A range of old lines, and the range of new lines to match it with. */
interface Range {
  from: number
  to: number
  nowFrom: number
  nowTo: number
}

/** Patience diff: matches equal lines at both ends, then continues around the lines that are unique on both sides. */
function pairRange(was: readonly string[], is: readonly string[], range: Range, places: Int32Array): void {
  let { from, to, nowFrom, nowTo } = range
  while (from < to && nowFrom < nowTo && was[from] === is[nowFrom]) places[from++] = nowFrom++
  while (from < to && nowFrom < nowTo && was[to - 1] === is[nowTo - 1]) places[--to] = --nowTo
  if (from === to || nowFrom === nowTo) return
  const anchors = inOrder(onceInBoth(was, is, { from, to, nowFrom, nowTo }))
  if (anchors.length === 0) return
  for (const [at, now] of [...anchors, [to, nowTo] as const]) {
    pairRange(was, is, { from, to: at, nowFrom, nowTo: now }, places)
    if (at < to) places[at] = now
    from = at + 1
    nowFrom = now + 1
  }
}

type Pair = readonly [at: number, now: number]

function onceInBoth(was: readonly string[], is: readonly string[], { from, to, nowFrom, nowTo }: Range): Pair[] {
  const places = (texts: readonly string[], start: number, end: number) => {
    const found = new Map<string, number>()
    for (let at = start; at < end; at++) found.set(texts[at]!, found.has(texts[at]!) ? -1 : at)
    return found
  }
  const later = places(is, nowFrom, nowTo)
  return [...places(was, from, to)].flatMap(([text, at]): Pair[] => {
    const now = later.get(text) ?? -1
    return at >= 0 && now >= 0 ? [[at, now]] : []
  })
}

/** Returns the longest increasing subsequence. */
function inOrder(pairs: readonly Pair[]): Pair[] {
  // `ends[n]` is the last pair of the best sequence of length n + 1, `previous` links each pair to its predecessor.
  const ends: number[] = []
  const previous: number[] = []
  for (const [index, [, now]] of pairs.entries()) {
    let length = ends.length
    while (length > 0 && pairs[ends[length - 1]!]![1] > now) length--
    previous[index] = ends[length - 1] ?? -1
    ends[length] = index
  }
  const row: Pair[] = []
  for (let index = ends.at(-1) ?? -1; index >= 0; index = previous[index]!) row.push(pairs[index]!)
  return row.reverse()
}
