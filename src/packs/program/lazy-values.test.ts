/*
 * Checks that forcing a value ends even if its code makes another unfinished value each time.
 */
import { expect, test } from 'vitest'
import { LazyValues } from './lazy-values.ts'
import { Thing } from './values.ts'

test('ends if each value leads to a new one', () => {
  const next = () => {
    const thing = new Thing('orders')
    thing.later = next
    return thing
  }
  expect(new LazyValues((run) => run()).force(next())).toBeInstanceOf(Thing)
})
