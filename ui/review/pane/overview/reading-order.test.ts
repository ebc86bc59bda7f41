import { expect, test } from 'vitest'
import { sampleChange } from '../../../../test/support/page/sample-change.ts'
import type { RouteGraph } from '../../flow/focus.ts'
import { separateFlows } from './reading-order.ts'

const trace = (...paths: string[]): RouteGraph => ({
  nodes: new Set([...paths.map((path) => `file:${path}`), 'sink:table:orders']),
  edges: new Set(),
})

test('lists entry points separately if they have no files in common', () => {
  const analysis = sampleChange()
  const files = ['a.ts', 'b.ts', 'c.ts']
  const flows = (redeem: string[], place: string[]) => {
    const traces = new Map([
      ['op:Mutation.placeOrder', trace(...place)],
      ['op:Mutation.redeemGiftCard', trace(...redeem)],
    ])
    return separateFlows(analysis, files, traces)?.map(({ entry, files, sinks }) => [entry.label, files, sinks])
  }
  expect(flows(['c.ts', 'a.ts'], ['b.ts'])).toEqual([
    ['redeemGiftCard', ['a.ts', 'c.ts'], ['orders']],
    ['placeOrder', ['b.ts'], ['orders']],
  ])
  expect(flows(['a.ts', 'b.ts'], ['b.ts'])).toBeUndefined()
  expect(flows(['a.ts'], [])).toBeUndefined()
})
