import { expect, test } from 'vitest'
import { assetType, byteRange } from './assets.ts'

test.each([
  ['bytes=0-', { start: 0, end: 999 }],
  ['bytes=-100', { start: 900, end: 999 }],
  ['bytes=-5000', { start: 0, end: 999 }],
  ['bytes=500-2000', { start: 500, end: 999 }],
  ['bytes=1000-', 'none'],
  ['bytes=-0', 'none'],
  ['bytes=7-6', 'none'],
  ['bytes=0-1,5-9', undefined],
  ['bytes=-', undefined],
  [undefined, undefined],
])('of 1000 bytes, %s asks for %o', (header, range) => {
  expect(byteRange(header, 1000)).toEqual(range)
})

test('only names made of a hash and a known ending are attachments', () => {
  const hash = '0123456789abcdef'
  expect(assetType(`${hash}.mov`)).toBe('video/quicktime')
  for (const name of [`${hash}.svg`, `${hash}.constructor`, `${hash.slice(1)}.png`, `${hash.toUpperCase()}.png`]) {
    expect(assetType(name)).toBeUndefined()
  }
})
