import { evaluate } from '../view/evaluate.ts'
import type { TabSession } from '../view/tab-session.ts'
import { type RawMap, readMap } from './annotate-page.ts'

/** What is kept of a source map: the rest is most of its size. */
export interface SourceMap {
  sources: readonly unknown[]
  /** What comes before sources that aren't absolute. */
  root: string
  /** Where each line of the script begins in `segments`, and the end. */
  lines: Int32Array
  /** Three numbers each: the column in the script, the source, and its line, all from 0. */
  segments: Int32Array
}

export interface SourcePlace {
  file: string
  /** From 1. */
  line: number
}

/** How long a page may take to load a script or its map. */
const PATIENCE_MS = 3000
const MOST_MAPS = 61

const COMMA = 44
const SEMICOLON = 59
const NO_DIGIT = 64
/** The value of each base 64 digit by its character code. */
const DIGITS = Uint8Array.from({ length: 128 }, (_, code) => {
  const value = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'.indexOf(String.fromCharCode(code))
  return value < 0 ? NO_DIGIT : value
})

/** By the document that loaded the scripts: the next may have changed ones under the same addresses. */
const maps = new WeakMap<object, Map<string, Promise<SourceMap | undefined>>>()

/** The source map of a script of the tab's page, loaded once by the page itself; undefined when it has none that works. */
export function mapFor(session: TabSession, script: string): Promise<SourceMap | undefined> {
  const { document } = session
  const known = maps.get(document) ?? new Map<string, Promise<SourceMap | undefined>>()
  maps.set(document, known)
  const map = known.get(script) ?? evaluate(session, readMap, script, PATIENCE_MS).then(parseMap)
  if (!known.has(script) && known.size >= MOST_MAPS) known.delete(known.keys().next().value!)
  known.set(script, map)
  return map
}

export function parseMap(raw: RawMap | undefined): SourceMap | undefined {
  const { sources, sourceRoot, mappings } = raw ?? {}
  if (typeof mappings !== 'string') return undefined
  const isPath = typeof sourceRoot === 'string' && sourceRoot !== '' && !/^https?:/.test(sourceRoot)
  return {
    sources: Array.isArray(sources) ? sources : [],
    root: isPath ? `${sourceRoot.replace(/\/$/, '')}/` : '',
    ...decoded(mappings),
  }
}

/** Where a place of the script was written; line and column from 1. */
export function lookupSource(map: SourceMap, line: number, column: number): SourcePlace | undefined {
  const { sources, root, lines, segments } = map
  const [first, end] = [lines[line - 1], lines[line]]
  if (first === undefined || end === undefined || first === end) return undefined
  // The last segment that begins before the column, or else the line's first.
  let [found, beyond] = [first, end]
  while (beyond - found > 1) {
    const middle = (found + beyond) >> 1
    if (segments[middle * 3]! < column) found = middle
    else beyond = middle
  }
  const source = sources[segments[found * 3 + 1]!]
  if (typeof source !== 'string') return undefined
  return { file: source.startsWith('/') ? source : root + source, line: segments[found * 3 + 2]! + 1 }
}

/**
 * Reads all mappings in one go. A segment is a run of numbers, written five bits a digit and the lowest first. They count
 * from the segment before: the column, and in mapped segments the source, its line, and more that isn't needed here.
 */
function decoded(mappings: string): Pick<SourceMap, 'lines' | 'segments'> {
  // A mapped segment takes four digits at least, and a mark after them.
  const segments = new Int32Array(3 * Math.ceil((mappings.length + 1) / 5))
  const lines = [0]
  let size = 0
  let [column, source, sourceLine] = [0, 0, 0]
  let [sourceStep, lineStep] = [0, 0]
  let [numbers, value, shift] = [0, 0, 0]
  for (let at = 0; at <= mappings.length; at++) {
    const code = at < mappings.length ? mappings.charCodeAt(at) : SEMICOLON
    if (code === COMMA || code === SEMICOLON) {
      if (numbers >= 4) {
        source += sourceStep
        sourceLine += lineStep
        segments[size] = column
        segments[size + 1] = source
        segments[size + 2] = sourceLine
        size += 3
      }
      numbers = value = shift = 0
      if (code === SEMICOLON) {
        lines.push(size / 3)
        column = 0
      }
      continue
    }
    const digit = DIGITS[code] ?? NO_DIGIT
    if (digit === NO_DIGIT) {
      // Ends the segment.
      while (at + 1 < mappings.length && !/[,;]/.test(mappings.charAt(at + 1))) at++
      continue
    }
    value |= (digit & 31) << shift
    shift += 5
    if (digit & 32) continue
    const step = value & 1 ? -(value >>> 1) : value >>> 1
    if (numbers === 0) column += step
    else if (numbers === 1) sourceStep = step
    else if (numbers === 2) lineStep = step
    numbers++
    value = shift = 0
  }
  return { lines: Int32Array.from(lines), segments: segments.slice(0, size) }
}
