import { lookupSource, parseMap, type SourceMap } from '../../../src/browser/pointing/source-map.ts'
import type { Row } from '../input/row.ts'

const LINES = 200_000
/** The mappings of a 20 MB source map. The rest would be the text of its sources. */
const MAPPINGS = 'AAAA,IACI,MAAM,IAAI,QAAQ,UACpB;'.repeat(LINES)
const SEMICOLON = 59
const DIGITS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
const VALUES = Int8Array.from({ length: 128 }, (_, code) => DIGITS.indexOf(String.fromCharCode(code)))

const read = () => parseMap({ sources: ['src/app.tsx'], sourceRoot: '', mappings: MAPPINGS })!

/** Finds the last position. Each one is relative to the one before, so this decodes all of them. */
function walk(): number[] {
  let [column, source, sourceLine, numbers, value, shift] = [0, 0, 0, 0, 0, 0]
  for (let at = 0; at < MAPPINGS.length; at++) {
    const code = MAPPINGS.charCodeAt(at)
    const digit = VALUES[code]!
    if (digit < 0) {
      numbers = 0
      if (code === SEMICOLON) column = 0
      continue
    }
    value |= (digit & 31) << shift
    shift += 5
    if (digit & 32) continue
    const step = value & 1 ? -(value >>> 1) : value >>> 1
    if (numbers === 0) column += step
    else if (numbers === 1) source += step
    else if (numbers === 2) sourceLine += step
    numbers++
    value = shift = 0
  }
  return [column, source, sourceLine]
}

const against = {
  against: 'one walk through its mappings',
  unavoidable: async () => void walk(),
}

export const firstPlace: Row = {
  name: 'the first place looked up in a source map of 20 MB',
  measure: async () => void lookupSource(read(), LINES, 10),
  ...against,
}

let map: SourceMap | undefined

export const furtherPlaces: Row = {
  name: '999 more places in it',
  async measure() {
    map ??= read()
    const start = performance.now()
    for (let n = 1; n < 1000; n++) lookupSource(map, n * 200, n % 50)
    return performance.now() - start
  },
  ...against,
}
