import { expect, test } from 'vitest'
import { fitName } from './fit-names.ts'

// Outside a browser, every character counts as 7 pixels wide.
const fitted = (name: string, letters: number, more = {}) => fitName(name, letters * 7, '13px mono', more)

test.each([
  ['HTTPServerConfig.ts', 14, false, 'HTTPS…onfig.ts'],
  ['HTTPServerConfig.ts', 14, true, 'HTTPSe…rConfig'],
  ['PaymentGatewayClient.spec.rb', 20, false, 'Payme…Client.spec.rb'],
  ['order_items.test.tsx', 16, true, 'order_items.test'],
  ['README', 4, false, 'R…ME'],
  ['README.md', 3, false, '…'],
])('shortens %s to %i characters (hideCodeExt: %s): %s', (name, letters, hideCodeExt, short) => {
  expect(fitted(name, letters, { hideCodeExt })).toBe(short)
})

test('keeps the letters that distinguish similar names', () => {
  const among = [
    'envelope-cancel-dialog.tsx',
    'envelope-delete-dialog.tsx',
    'envelopes-bulk-cancel-dialog.tsx',
    'documents.$id._index.tsx',
    'documents._index.tsx',
  ]
  for (const letters of [17, 19, 22]) {
    const short = among.map((name) => fitted(name, letters, { among }))
    expect(new Set(short).size).toBe(among.length)
    expect(Math.max(...short.map((name) => name.length))).toBe(letters)
  }
  expect(fitted('documents.$id._index.tsx', 19, { among })).toMatch(/\$id.*\.tsx$/)
})
