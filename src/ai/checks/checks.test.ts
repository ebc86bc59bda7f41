import { expect, test } from 'vitest'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { hunk } from '../../../test/support/page/sample-change.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { linkCheckOut, namesCheckOut } from './code-names.ts'
import { mentionsFact, mustMention } from './facts.ts'
import { isGrounded, withoutInvented } from './grounding.ts'
import { cut, over, sentence } from './lengths.ts'
import { sourceCheckOut } from './sources.ts'
import { backedByQuote, narratesSource, repeatedWhys, sameWhy } from './whys.ts'

const file = (path: string, diff: string, status: AnalysisFile['status'] = 'modified'): AnalysisFile => {
  return { path, status, layer: 'other', added: 0, removed: 0, hunks: [hunk(1, 1, diff)] }
}

const orders = file('src/orders.ts', '+const fees = api.fetchFees(order)')

test.each([
  ['Adds `fetchFees()`', true],
  ['Adds client.fetchFees', true],
  ['Adds payFees', false],
  ['Adds fees, e.g. for parcels', false],
  ['Adds the fees of an iPhone', true],
  ['Checks placeOrder', true],
])('accepts a line only if the code that it names exists: %s', (line, passes) => {
  expect(namesCheckOut(line, orders, 'function placeOrder() {}')).toBe(passes)
})

test('links two files only by a name that is in both diffs', () => {
  const fees = file('src/fees.ts', '+export function fetchFees() {}\n+const feeTable = 1')
  const whys = ['Gives `fetchFees` to orders', 'Fills `fetchFees` from `feeTable`', 'Fills `feeTable`', 'Gives fees']
  expect(whys.map((why) => linkCheckOut(why, fees, orders))).toEqual([true, true, false, false])
  expect([linkCheckOut(whys[0]!, fees, fees), linkCheckOut(whys[0]!, fees, undefined)]).toEqual([false, false])
})

test('removes the backticks around names that the model made up', () => {
  const text = 'Calls `applyDiscount(total, x)` before `sendMail`'
  expect(isGrounded(text, 'applyDiscount(total)')).toBe(false)
  expect(withoutInvented(text, 'applyDiscount(total)')).toBe('Calls `applyDiscount(total, x)` before sendMail')
})

test('detects reasons that repeat each other, or say where they were found', () => {
  expect(sameWhy('Stops customers from paying twice', 'Customers stop paying twice.')).toBe(true)
  expect(sameWhy('Pays twice', 'Pays once')).toBe(false)
  expect(backedByQuote('Stops double payments', 'We must stop double payments now')).toBe(true)
  const told = [
    'Commit message: pay once',
    'Pays once, according to the PR',
    'The user wants it',
    'Pays once for each user',
  ]
  expect(told.map(narratesSource)).toEqual([true, true, true, false])
  const whys = ['Retries failed payments', 'Failed payments are retried', '', 'Records payment attempts']
  const files = whys.map((why, at) => [`${at}`, { why }] as const)
  expect([...repeatedWhys(files, 'Record each payment attempt')]).toEqual(['1', '3'])
})

const context: ChangeContext = {
  commits: '- abc1234 Retry payments\nThe bank drops some.\n- def5678 Tidy up\nThe bank drops some.',
  prBody: 'Payments\n\nRetry “failed” payments',
  chat: 'Person: please log every attempt',
  touched: new Map([
    ['abc1234', ['a.ts']],
    ['def5678', ['a.ts', 'b.ts']],
  ]),
}

test.each<[said: object | undefined, of: object, found: object | undefined]>([
  [{ quote: 'retry "failed"  payments' }, {}, { kind: 'pr', quote: 'retry "failed"  payments' }],
  [{ kind: 'chat', quote: 'retry failed payments' }, {}, undefined],
  [{ quote: 'payment' }, {}, undefined],
  [{ quote: '""""""""' }, {}, undefined],
  [undefined, {}, undefined],
  [{ quote: 'log every attempt' }, { why: 'Makes it fast' }, undefined],
  [{ quote: 'log every attempt' }, { why: 'To log all attempts' }, { kind: 'chat', quote: 'log every attempt' }],
  [
    { ref: 'abc1', quote: 'The bank drops some' },
    { file: 'a.ts' },
    { kind: 'commit', ref: 'abc1', quote: 'The bank drops some' },
  ],
  [
    { ref: 'abc1', quote: 'The bank drops some' },
    { file: 'b.ts' },
    { kind: 'commit', ref: 'def5678', quote: 'The bank drops some' },
  ],
  [{ kind: 'commit', quote: 'The bank drops some' }, { file: 'c.ts' }, undefined],
])('finds the source %j for %j', (said, of, found) => {
  expect(sourceCheckOut(said, context, of)).toEqual(found)
})

test('finds the facts that a summary must mention', async () => {
  const guard = '+if (!canRefund(user)) return'
  const files = [
    file('src/a.ts', '-if (isFastLaneEnabled()) sendReceipt(order)\n+// sendReceipt(order)'),
    file('src/b.ts', `${guard}\n-  recordVisit(user)`),
    file('src/c.ts', `${guard}\n+recordVisit(user)\n-if (user.isAdmin) {`),
    file('src/d.ts', '-notifyEveryone()', 'deleted'),
    file('src/e.ts', '-return total.toFixed(2)\n+return money(total) ?? Unauthorized(ChatRole.System)'),
  ]
  expect((await mustMention(files)).map(({ text }) => text)).toEqual([
    'Access: adds `canRefund` (2 files)',
    'Access: removes `isAdmin` (c.ts)',
    'Removed: the branch on `isFastLaneEnabled` (a.ts)',
    'Removed: the call to `sendReceipt` (a.ts)',
  ])
  expect(mentionsFact('Only admins see it', 'Role.ADMIN')).toBe(true)
  expect(mentionsFact('It no longer sends receipts', 'sendReceipt')).toBe(true)
  expect(mentionsFact('Visits are quick', 'sendReceipt')).toBe(false)
})

test('cuts a text after a clause or a word, but never inside a code span', () => {
  const words = (length: number) =>
    'word '
      .repeat(30)
      .slice(0, length - 1)
      .trimEnd()
      .padEnd(length, 's')
  expect(cut(`${words(70)}, ${words(48)}`, 100)).toBe(words(70))
  expect(cut(`${words(40)}, ${words(78)}`, 100)).toMatch(/^[^…]{80,99}word…$/)
  expect(cut('Adds `a` and then `some long name` to it', 24)).toBe('Adds `a` and then…')
  expect(cut('Adds `a`', 6)).toBe('Adds `a`')
  expect(['adds it', 'fetchFees adds it', '2 more', 'now'].map(sentence)).toEqual([
    'Adds it',
    'fetchFees adds it',
    '2 more',
    'Now',
  ])
  expect([over('`'.repeat(9) + 'a'.repeat(106), 85), over('a'.repeat(107), 85)]).toEqual([false, true])
})
