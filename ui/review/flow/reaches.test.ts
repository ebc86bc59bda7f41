import { expect, test } from 'vitest'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { reachesGroups } from './reaches.ts'

test('counts the callers and effects of a node, and all effects on the routes of an entry point', () => {
  const analysis = sampleChange()
  const reaches = (id: string, changedOnly = false) => {
    const node = analysis.nodes.find((each) => each.id === id)!
    return reachesGroups(analysis, node, { changedOnly }).map(({ label, groups }) => {
      return [
        label,
        groups.flatMap((group) => group.items.map((item) => [item.label, item.sub].filter(Boolean).join(' '))),
      ]
    })
  }
  const orders = 'file:src/services/OrderService.ts'
  expect(reaches(orders)).toEqual([
    ['1 op', ['placeOrder mutation']],
    ['← 1 caller', ['placeOrder.ts unchanged']],
  ])
  expect(reaches(orders, true)).toHaveLength(1)
  expect(reaches('op:Mutation.redeemGiftCard')).toEqual([
    ['● 4 effects', ['gift_cards UPDATE', 'orders UPDATE', 'payments.example POST', 'gift-card.redeemed PUBLISH']],
  ])
})
