import { expect, test } from 'vitest'
import { lookupSource, parseMap } from './source-map.ts'

// Line 1 has two places in one file, line 2 none, and line 3 one in the other file, after an unmapped segment.
const mappings = 'EAEA,QACEA;;G,IC4BJ'
const sources = ['src/app.tsx', '/src/button.tsx']

test.each([
  [{ mappings, sources }, 1, 1, { file: 'src/app.tsx', line: 3 }],
  [{ mappings, sources }, 1, 10, { file: 'src/app.tsx', line: 3 }],
  [{ mappings, sources }, 1, 11, { file: 'src/app.tsx', line: 4 }],
  [{ mappings, sources }, 2, 1, undefined],
  [{ mappings, sources }, 3, 1, { file: '/src/button.tsx', line: 32 }],
  [{ mappings, sources }, 4, 1, undefined],
  [{ mappings, sources: [1] }, 1, 1, undefined],
  [{ mappings, sources, sourceRoot: '/work/shop/' }, 1, 1, { file: '/work/shop/src/app.tsx', line: 3 }],
  [{ mappings, sources, sourceRoot: 'https://cdn' }, 1, 1, { file: 'src/app.tsx', line: 3 }],
  [{ mappings: 'AAAA!AAAA,', sources }, 1, 1, { file: 'src/app.tsx', line: 1 }],
  [{ mappings, sources: 'none' }, 1, 1, undefined],
])('%j maps line %i, column %i to %j', (raw, line, column, place) => {
  const map = parseMap({ sourceRoot: undefined, ...raw })
  expect(map && lookupSource(map, line, column)).toEqual(place)
})

test("doesn't support maps that consist of other maps", () => {
  expect(parseMap({ sources: [], sourceRoot: '', mappings: undefined })).toBeUndefined()
})

test('finds all places in long lines', () => {
  const map = parseMap({ sources, sourceRoot: '', mappings: `${'CACA,'.repeat(5000)};${'CACA,'.repeat(5000)}` })!
  const lineAt = (line: number, column: number) => lookupSource(map, line, column)?.line
  const columns = [1, 2, 3, 400, 401, 402, 4999, 5000, 9000]
  expect(columns.map((column) => lineAt(1, column))).toEqual([2, 2, 3, 400, 401, 402, 4999, 5000, 5001])
  expect(columns.map((column) => lineAt(2, column))).toEqual([5002, 5002, 5003, 5400, 5401, 5402, 9999, 10_000, 10_001])
})
