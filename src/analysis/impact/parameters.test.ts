import { expect, test } from 'vitest'
import type { LanguageId } from '../../../common/records/profile.ts'
import { callArguments } from './call-arguments.ts'
import { incompatibilities, isIncompatible } from './parameters.ts'

const breaks = (language: LanguageId, before: string, after: string, call: string): boolean => {
  const name = /[\w$]+/.exec(call)![0]
  const listOf = (text: string) => ({
    list: /\([\s\S]*\)/.exec(text)![0],
    text,
    isComponent: /^[A-Z]/.test(name),
  })
  const handed = callArguments(call.split('\n'), 1, name, language)
  return (
    !!handed &&
    incompatibilities(listOf(before), listOf(after), language).some((misfit) => isIncompatible(misfit, handed))
  )
}

test.each<[before: string, after: string, call: string, isSo: boolean]>([
  ['(id: string)', '(key: string | number)', 'pay(id)', false],
  ['(row: any, done: () => void)', '(row: unknown, done: () => void = stop)', 'pay(row, end)', false],
  ['(node: React.ReactNode)', '(node: ReactNode)', 'pay(node)', false],
  ['(status: string)', '(status: OrderStatus)', 'pay(status)', false],
  ['(id: string)', '(id: string, note?: string, silent = false, ...more: Row[])', 'pay(id)', false],
  ['(total: number)', '(total: number, digits = 2, unit = "EUR")', 'pay(total)', false],
  ['(total: number)', '(total: number, rates = {} as Record<string, number>)', 'pay(total)', false],
  // A computed default may change the result for callers that don't pass it.
  ['(total: number)', '(total: number, credit = creditOf(user))', 'pay(total)', true],
  ['(total: number)', '(total: number, credit = creditOf(user))', 'pay(total, 5)', false],
  ['(total: number)', '(total: number, credit = creditOf(user))', 'pay(...totals)', false],
  ['(total: number)', '(total: number, credit = creditOf(user))', 'totals.map(pay)', false],
  ['(id: string)', '(id: string, more?: Pick<Order, "note">)', 'pay(id)', false],
  ['(id: string, of: Map<string, Row>)', '(id: string)', 'pay(id)', false],
  ['(id: string, note?: string)', '(id: string)', 'pay(id)', false],
  ['(id: string, note?: string)', '(id: string)', 'pay(id, note)', true],
  ['(id?: string)', '(id: string)', 'pay()', true],
  ['(id?: string)', '(id: string)', 'pay(id)', false],
  ['(id: string, total: number)', '(total: number, id: string)', 'pay(id, total)', true],
  ['(userId: string)', '(user: User)', 'pay(userId)', true],
  ['(total: string)', '(total: number)', 'pay(total)', true],
  ['(of?: { all?: boolean })', '(of?: { all?: boolean; size?: number })', 'pay({ all: true })', false],
  ['({ id }: { id: string })', '({ id, note }: { id: string; note: string })', 'pay({ id })', true],
  ['({ id }: { id: string })', '({ id, note }: { id: string; note: string })', 'pay({ ...order })', false],
  ['({ id }: { id: string })', '({ id, note }: { id: string; note: string })', 'pay(order)', false],
  ['({ id, size }: { id: string; size: { x: 1 } })', '({ id }: { id: string })', 'pay({ id })', false],
  ['({ id, size }: { id: string; size: { x: 1 } })', '({ id }: { id: string })', 'pay({ id, size })', true],
  ['({ id }: Props)', '({ id, note }: Props)', 'pay({ id })', false],
  ['interface In { id: string }\n(of: In)', 'interface In { id: string; to: string }\n(of: In)', 'pay({ id })', true],
  ['({ id })', '({ id, note })', 'pay({ id })', true],
  ['({ id })', '({ id, note })', 'Order id="1" />', false],
])('a change from %s to %s breaks %s: %j', (before, after, call, isSo) => {
  expect(breaks('typescript', before, after, /^[A-Z]/.test(call) ? `<${call}` : call)).toBe(isSo)
})

test.each<[LanguageId, before: string, after: string, call: string, isSo: boolean]>([
  ['python', '(self, id)', '(self, id, note=None, check=True)', 'pay(id)', false],
  ['python', '(self, id)', '(self, id, size=page_size())', 'pay(id)', true],
  ['python', '(self, id)', '(self, id, size=page_size())', 'pay(id, size=size)', false],
  ['python', '(self, id=None)', '(self, id=0)', 'pay()', false],
  ['python', '(self, id)', '(self, key)', 'pay(id)', false],
  ['python', '(self, id)', '(self, key)', 'pay(id=id)', true],
  ['python', '(self, *, id, size)', '(self, *, size, id)', 'pay(id=1, size=2)', false],
  ['python', '(self, *, id)', '(self, *, id, size)', 'pay(id=id)', true],
  ['python', '(id)', '(id, *, note=None)', 'pay(id)', false],
  ['python', '(id, at=None)', '(id, shop=None, at=None)', 'pay(id, at)', true],
  ['python', '(id, at=None)', '(id, shop, at=None)', 'pay(id)', true],
  ['python', '(id: str, db: Session)', '(db: Session, id: str)', 'pay(id, db)', true],
  ['python', '(id: str, db: Session)', '(db: Session, id: str)', 'pay(id=id, db=db)', false],
  ['python', '(id, size)', '(id, **others)', 'pay(id, size=2)', false],
  ['go', '(id string, w io.Writer)', '(key string, out io.Writer)', 'pay(id, w)', false],
  ['go', '(a, b int)', '(a int, b string)', 'pay(1, 2)', true],
  ['go', '(id string)', '(ctx context.Context, id string)', 'pay(id)', true],
  ['go', '(id string)', '(id string, options ...Option)', 'pay(id)', false],
  ['go', '(s *Store)', '(s Storage)', 'pay(s)', false],
])('in %s, a change from %s to %s breaks %s: %j', (language, before, after, call, isSo) => {
  expect(breaks(language, before, after, call)).toBe(isSo)
})
