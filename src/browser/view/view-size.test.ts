import { expect, test } from 'vitest'
import { viewSize } from './view-size.ts'

test.each([
  [{}, { w: 1280, h: 800, dpr: 2 }],
  [
    { w: null, h: '', dpr: '0', control: 'true' },
    { w: 1280, h: 800, dpr: 2, control: true },
  ],
  [
    { w: '100', h: 9999, dpr: '1.1' },
    { w: 240, h: 2400, dpr: 1 },
  ],
  [
    { w: 'abc', h: 600.4, dpr: 2.9, device: 'toString' },
    { w: 1280, h: 600, dpr: 2 },
  ],
  [
    { w: 393, h: 852, dpr: 2.9, device: 'iphone' },
    { w: 393, h: 852, dpr: 3, device: 'iphone' },
  ],
  [
    { w: 412, h: 915, dpr: '2.625', device: 'android' },
    { w: 412, h: 915, dpr: 2.75, device: 'android' },
  ],
])('converts %j to %j', (asked, size) => {
  expect(viewSize(asked)).toEqual(size)
})
