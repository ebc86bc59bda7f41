import { expect, test } from 'vitest'
import type { PaletteItem } from './item.ts'
import { rankItems } from './ranking.ts'
import { fuzzyScore } from './score.ts'

test.each([
  ['src/AppShell.tsx', 'as', 17.68, [4, 7]],
  ['src/AppShell.tsx', 'app', 22.68, [4, 5, 6]],
  ['Fetch main', 'fm', 17.8, [0, 6]],
  ['Fit the map', 'f m', 17.78, [0, 8]],
  ['Fit the map', 'fx', undefined, undefined],
  ['asset-profile-split.service.ts', 'split', undefined, [14, 15, 16, 17, 18]],
  ['restart the art', 'art', undefined, [12, 13, 14]],
  ['restart', 'art', undefined, [4, 5, 6]],
])('scores %s for the query %s', (text, query, score, hits) => {
  const found = fuzzyScore(text, query)
  expect(found?.hits).toEqual(hits)
  if (score !== undefined) expect(found?.score).toBeCloseTo(score)
})

const item = (primary: string, more: Partial<PaletteItem> = {}): PaletteItem => {
  return { id: primary, type: 'file', glyph: '', primary, run() {}, ...more }
}
const ranked = (items: PaletteItem[], query: string, recent: string[] = []) =>
  rankItems(items, query, recent).map((match) => match.item.id)

test('sorts by score, then by last use, then by type', () => {
  const unchanged = item('order.ts', { id: 'unchanged', dim: true })
  const second = item('place.ts', { keywords: 'src/order/place.ts' })
  expect(ranked([second, unchanged, item('order.ts')], 'order')).toEqual(['order.ts', 'unchanged', 'place.ts'])

  const alike = ['command', 'file', 'change'].map((type) => item('alike', { id: type, type: type as 'file' }))
  expect(ranked(alike, 'alike')).toEqual(['change', 'file', 'command'])
  expect(ranked(alike, 'alike', ['command', 'file'])).toEqual(['command', 'file', 'change'])
  expect(ranked([item('a'), item('b'), item('c')], '', ['c'])).toEqual(['c', 'a', 'b'])
})

test('includes scattered matches only if there are few others', () => {
  const scattered = item('mxaxpxs')
  const second = item('other', { secondary: 'xmxaxpxs' })
  expect(ranked([scattered, second, item('maps')], 'maps')).toEqual(['maps', 'mxaxpxs', 'other'])
  expect(ranked([scattered, second, item('maps'), item('my maps')], 'maps')).toEqual(['maps', 'my maps', 'other'])
})

test('returns only the 50 best matches', () => {
  const many = Array.from({ length: 120 }, (_, at) => item(`file${'x'.repeat(120 - at)}`))
  expect(ranked(many, 'file')).toEqual(
    many
      .slice(-50)
      .reverse()
      .map((each) => each.id),
  )
})
