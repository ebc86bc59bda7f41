import { expect, test } from 'vitest'
import { buildFileTree } from './tree-model.ts'
import { GENERATED_GROUP, treeMove, treeRows } from './tree-rows.ts'

const { top } = buildFileTree(['b/f10.ts', 'b/f2.ts', 'a/deep/x.ts', 'a/y.ts', 'top.ts'])
const shape = { top, generated: ['yarn.lock', 'dist/a.js'], open: new Set(['b', 'a', GENERATED_GROUP]), places: null }

test('lists folders before files, and generated files separately', () => {
  const rows = treeRows(shape).map((row) => `${'  '.repeat(row.depth)}${'folder' in row ? `${row.name}/` : row.file}`)
  expect(rows).toEqual([
    'a/',
    '  deep/',
    '  a/y.ts',
    'b/',
    '  b/f2.ts',
    '  b/f10.ts',
    'top.ts',
    'Generated · 2/',
    '  dist/a.js',
    '  yarn.lock',
  ])
})

test("lists files that aren't in the review order last", () => {
  const places = new Map([['b/f10.ts', 0]])
  const files = treeRows({ ...shape, places }).flatMap((row) =>
    'file' in row && row.key.startsWith('b/') ? row.file : [],
  )
  expect(files).toEqual(['b/f10.ts', 'b/f2.ts'])
})

test.each([
  ['a closed folder', 1, 'ArrowRight', 'fold'],
  ['an open folder', 0, 'ArrowRight', { to: 1 }],
  ['an open folder', 0, 'ArrowLeft', 'fold'],
  ['a closed folder', 1, 'ArrowLeft', { to: 0 }],
  ['a file', 5, 'ArrowLeft', { to: 3 }],
  ['a file of the first level', 6, 'ArrowLeft', { to: 6 }],
  ['a file', 2, 'Enter', 'open'],
  ['the first row', 0, 'k', { to: 0 }],
  ['the last row', 9, 'ArrowDown', { to: 9 }],
])('on %s (row %i), %s results in %j', (_, at, key, move) => {
  expect(treeMove(treeRows(shape), at, key)).toEqual(move)
})
