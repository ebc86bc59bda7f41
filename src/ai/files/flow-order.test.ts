import { expect, test } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { FileNode, MapEdge } from '../../../common/records/map.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { affectsOf, flowOrder } from './flow-order.ts'

test('lists all files that one entry point reaches before those of the next one', () => {
  const change = sampleChange()
  const order = flowOrder(change).map((path) => path.slice(path.lastIndexOf('/') + 1))
  expect(order).toEqual([
    'redeemGiftCard.ts',
    'GiftCardService.ts',
    'giftCardRepository.ts',
    'orderRepository.ts',
    'OrderService.ts',
    '002_gift_cards.sql',
    'schema.graphql',
    'giftCards.test.ts',
  ])
  const { entries } = change.storyline
  const tiers = { 'src/services/OrderService.ts': 'plumbing' as const }
  const other = flowOrder({ ...change, storyline: { entries: entries.toReversed(), tiers } })
  expect([other[0], other.at(-1)]).toEqual(['src/repositories/orderRepository.ts', 'src/services/OrderService.ts'])
})

test('lists the callers and effects of a changed file', () => {
  const change = sampleChange()
  expect(affectsOf(change, 'src/repositories/orderRepository.ts').map(({ label, direct }) => [label, direct])).toEqual([
    ['GiftCardService.ts', true],
    ['OrderService.ts', true],
    ['redeemGiftCard.ts', false],
    ['placeOrder.ts', false],
    ['mutation.redeemGiftCard', false],
    ['mutation.placeOrder', false],
    ['orders', true],
  ])
})

test('stops at files with many callers, and once there are enough results', () => {
  const node = (id: string) => ({ id, type: 'file', label: id, col: 3 }) as FileNode
  const calls = (from: string[], to: string): MapEdge[] => from.map((id) => ({ from: id, to, kind: 'call', fns: [] }))
  const many = (name: string, count: number) => Array.from({ length: count }, (_, nth) => `${name}${nth}`)
  const ids = ['file:a', 'file:b', 'index', ...many('user', 6), ...many('caller', 50), 'far']
  const edges = [
    ...calls(['index'], 'file:a'),
    ...calls(many('user', 6), 'index'),
    ...calls(many('caller', 50), 'file:b'),
    ...calls(['far'], 'caller0'),
  ]
  const change: Analysis = { ...sampleChange(), nodes: ids.map(node), edges }
  expect(affectsOf(change, 'a').map(({ id }) => id)).toEqual(['index'])
  expect(affectsOf(change, 'b').map(({ id }) => id)).toEqual(many('caller', 50))
})
