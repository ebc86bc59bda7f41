import { expect, test } from 'vitest'
import type { Analysis } from '../../common/records/analysis.ts'
import { hashOn, hashWord, START } from './state/hash.ts'
import { marks, pageState } from './state/state.ts'
import { fileHash, viewedState } from './viewed.ts'

const hashText = (text: string) => hashWord(hashOn(START, text))

test('computes the same hashes as stored marks', () => {
  expect([hashText('abc'), hashText('')]).toEqual(['7aigaz', 'ztntfp'])
  const lines = [
    { t: ' ', text: 'a' },
    { t: '+', text: 'é😀' },
  ]
  const files = [
    {
      path: 'a.ts',
      hunks: [
        { header: '@@ 1', lines },
        { header: '@@ 9', lines: [] },
        { header: '@@ 12', lines },
      ],
    },
  ]
  pageState.analysis = { files } as unknown as Analysis
  expect(fileHash('a.ts')).toBe(hashText('@@ 1 a\n+é😀\n@@ 9\n@@ 12 a\n+é😀'))
  expect(fileHash('b.ts')).toBe('')

  pageState.openId = 'one'
  marks.viewed = { one: { 'a.ts': fileHash('a.ts') }, two: { 'b.ts': 'x' } }
  expect([viewedState('a.ts'), viewedState('b.ts')]).toEqual(['viewed', ''])
  marks.viewed.one!['a.ts'] = 'older'
  expect(viewedState('a.ts')).toBe('changed')
})
