import { setTimeout as wait } from 'node:timers/promises'
import { asList } from '../../../common/json-values.ts'
import { evaluate } from '../view/evaluate.ts'
import type { WatchedTab } from '../view/watched-tab.ts'
import { type RawMap, readMap } from './annotate-page.ts'

/** The needed parts of a source map, since the rest is most of its size. */
export interface SourceMap {
  sources: readonly unknown[]
  /** Prefix of the sources that aren't absolute. */
  root: string
  /** Encoded, see `read`. */
  mappings: string
  /** Where `mappings` can be read from, in order. */
  marks: readonly Mark[]
}

/** A place between two segments of the mappings, with the sums up to there. All numbers start at 0. */
interface Mark {
  at: number
  line: number
  column: number
  source: number
  sourceLine: number
  /** Whether the line had a segment with a source before this place. */
  isMapped: boolean
}

export interface SourcePlace {
  file: string
  /** From 1. */
  line: number
}

/** How long a note waits for a script and its source map. */
const PATIENCE_MS = 3000
const MOST_MAPS = 61

/** Characters between two marks. */
const APART = 2000
const START: Mark = { at: 0, line: 0, column: 0, source: 0, sourceLine: 0, isMapped: false }
/** Beyond the end of any source map. */
const END = { line: 2 ** 30, column: 0 }
const OTHER = 64
const COMMA = 65
const SEMICOLON = 66
/** The value of each digit by its character code, or one of the constants above. */
const DIGITS = new Uint8Array(2 ** 16).fill(OTHER)
DIGITS[','.charCodeAt(0)] = COMMA
DIGITS[';'.charCodeAt(0)] = SEMICOLON
for (const [value, letter] of [...'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'].entries()) {
  DIGITS[letter.charCodeAt(0)] = value
}

interface Loading {
  map?: SourceMap
  /** Resolves when the map has been loaded, or after a timeout. */
  soon: Promise<unknown>
}

/** By document, then by script. The next document may load changed scripts from the same URLs. */
const maps = new WeakMap<object, Map<string, Loading>>()

/** Returns a script's source map, or undefined without one. The page loads it once. `until` limits the wait. */
export async function mapFor(
  watched: WatchedTab,
  script: string,
  until?: Promise<unknown>,
): Promise<SourceMap | undefined> {
  const { document } = watched
  const known = maps.get(document) ?? new Map<string, Loading>()
  maps.set(document, known)
  const loading = known.get(script) ?? load(watched, script)
  if (!known.has(script) && known.size >= MOST_MAPS) known.delete(known.keys().next().value!)
  known.set(script, loading)
  await Promise.race(until ? [loading.soon, until] : [loading.soon])
  return loading.map
}

function load(watched: WatchedTab, script: string): Loading {
  const loading: Loading = { soon: Promise.resolve() }
  const arrival = evaluate(watched, readMap, script).then((raw) => {
    loading.map = parseMap(raw)
  })
  loading.soon = Promise.race([arrival, wait(PATIENCE_MS, undefined, { ref: false })])
  return loading
}

export function parseMap(raw: RawMap | undefined): SourceMap | undefined {
  const { sources, sourceRoot, mappings } = raw ?? {}
  if (typeof mappings !== 'string') return undefined
  const isPath = typeof sourceRoot === 'string' && sourceRoot !== '' && !/^https?:/.test(sourceRoot)
  const marks = [START]
  read(mappings, START, END, (mark) => marks.push(mark))
  return {
    sources: asList(sources),
    root: isPath ? `${sourceRoot.replace(/\/$/, '')}/` : '',
    mappings,
    marks,
  }
}

/** Returns the source of a place in the script. Lines and columns are numbered from 1. */
export function lookupSource(
  { sources, root, mappings, marks }: SourceMap,
  line: number,
  column: number,
): SourcePlace | undefined {
  const wanted = { line: line - 1, column }
  let [found, beyond] = [0, marks.length]
  while (beyond - found > 1) {
    const middle = (found + beyond) >> 1
    const mark = marks[middle]!
    if (mark.line < wanted.line || (mark.line === wanted.line && mark.column < column)) found = middle
    else beyond = middle
  }
  const place = read(mappings, marks[found]!, wanted)
  const source = sources[place.source]
  if (place.line !== wanted.line || !place.isMapped || typeof source !== 'string') return undefined
  return { file: source.startsWith('/') ? source : root + source, line: place.sourceLine + 1 }
}

/**
 * Reads from a mark up to the last segment with a source that begins before a column, or else to the line's first one.
 * A segment is a list of Base64 VLQ numbers: column, source, source line, and others that aren't needed. All are
 * differences from the previous segment.
 */
function read(mappings: string, from: Mark, until: Pick<Mark, 'line' | 'column'>, onMark?: (mark: Mark) => void): Mark {
  let { at, line, column, source, sourceLine, isMapped } = from
  const end = mappings.length
  let nextMark = onMark ? at + APART : end + 1
  let sourceStep = 0
  let lineStep = 0
  let numbers = 0
  let value = 0
  let shift = 0
  for (; at <= end; at++) {
    const digit = at < end ? DIGITS[mappings.charCodeAt(at)]! : SEMICOLON
    if (digit < OTHER) {
      value |= (digit & 31) << shift
      shift += 5
      if (digit & 32) continue
      const step = value & 1 ? -(value >>> 1) : value >>> 1
      if (numbers === 0) column += step
      else if (numbers === 1) sourceStep = step
      else if (numbers === 2) lineStep = step
      numbers++
      value = shift = 0
      continue
    }
    if (digit === OTHER) {
      // Ignore the rest of the segment.
      while (at + 1 < end && !/[,;]/.test(mappings.charAt(at + 1))) at++
      continue
    }
    if (numbers >= 4) {
      if (isMapped && line === until.line && column >= until.column) break
      source += sourceStep
      sourceLine += lineStep
      isMapped = true
    }
    numbers = value = shift = 0
    if (digit === SEMICOLON) {
      if (line === until.line) break
      line++
      column = 0
      isMapped = false
    }
    if (at >= nextMark) {
      onMark?.({ at: at + 1, line, column, source, sourceLine, isMapped })
      nextMark = at + APART
    }
  }
  return { at, line, column, source, sourceLine, isMapped }
}
