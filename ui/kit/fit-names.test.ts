import { expect, test } from 'vitest'
import { fitName, shorten } from './fit-names.ts'

test('a name is cut by its words first, then by its letters', () => {
  const tries: string[] = []
  const tried = (text: string) => {
    tries.push(text)
    return false
  }
  expect(shorten('PaymentGatewayClient.spec.rb', tried)).toBe('…')
  expect(tries.slice(0, 6)).toEqual([
    'PaymentGatewayClient.spec.rb',
    'Payment…GatewayClient.spec.rb',
    'Payment…Client.spec.rb',
    '…GatewayClient.spec.rb',
    '…Client.spec.rb',
    'PaymentGatewayClien….spec.rb',
  ])
  expect(tries.at(-1)).toBe('P….spec.rb')
})

// Without a page a letter is 7 wide.
test.each([
  ['HTTPServerConfig.ts', 14, false, 'HTTP…Config.ts'],
  ['HTTPServerConfig.ts', 14, true, 'HTTP…Config'],
  ['order_items.test.tsx', 16, true, 'order_items.test'],
  ['use-cart-total.py', 12, true, 'use…total.py'],
  ['README', 4, false, 'REA…'],
])('%s in %i letters (code endings hidden: %s) reads %s', (name, letters, hideCodeExt, short) => {
  expect(fitName(name, letters * 7, '13px mono', { hideCodeExt })).toBe(short)
})
