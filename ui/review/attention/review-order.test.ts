import { expect, test } from 'vitest'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { reviewOrder } from './review-order.ts'

const names = (paths: string[]) => paths.map((path) => path.slice(path.lastIndexOf('/') + 1))

function change(...more: string[]) {
  const { files, nodes, storyline } = sampleChange()
  const others = more.map((path) => ({ ...files[0]!, path, layer: 'service' as const }))
  return {
    files: [...files, ...others],
    nodes,
    storyline: { ...storyline, tiers: { 'src/a.ts': 'plumbing' as const } },
  }
}

test('orders files as on the map, then files outside of it, plumbing and tests', () => {
  const positions = new Map([['file:src/services/GiftCardService.ts', { y: 90 }]])
  const order = reviewOrder(change('src/a.ts', 'tests/a.ts', 'package-lock.json'), [], positions)
  expect(names(order)).toEqual([
    'redeemGiftCard.ts',
    'OrderService.ts',
    'GiftCardService.ts',
    'giftCardRepository.ts',
    'orderRepository.ts',
    '002_gift_cards.sql',
    'schema.graphql',
    'a.ts',
    'giftCards.test.ts',
    'a.ts',
  ])
})

test('leaves out binary files', () => {
  const { files, ...others } = change('logo.png')
  const marked = files.map((file) => (file.path === 'logo.png' ? { ...file, binary: true as const } : file))
  expect(reviewOrder({ files: marked, ...others }, [], new Map())).not.toContain('logo.png')
})

test('prefers the order of the story to that of the map', () => {
  const story = ['schema.graphql', 'gone.ts', 'test/giftCards.test.ts', 'src/services/OrderService.ts']
  const order = names(reviewOrder(change(), story, new Map()))
  expect(order.slice(0, 3)).toEqual(['schema.graphql', 'OrderService.ts', '002_gift_cards.sql'])
  expect(order.at(-1)).toBe('giftCards.test.ts')
})
