import { expect, test } from 'vitest'
import { joinIds, splitIds, splitPlace } from './values.ts'

test('keeps names that contain a separator', () => {
  const ids = ['op:POST /orders', 'sink:event:order->paid', 'sink:cache:100%3E']
  expect(splitIds(joinIds(ids))).toEqual(ids)
  expect(splitPlace('src/a|b.ts|12')).toEqual({ file: 'src/a|b.ts', line: 12 })
})
