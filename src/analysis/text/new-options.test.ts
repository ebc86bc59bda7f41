import { expect, test } from 'vitest'
import type { LanguageId } from '../../../common/records/profile.ts'
import { ignoringNone, newOptions } from './new-options.ts'

const SEND = 'def send(a):\n    post({key: b for key, b in a.items() if b is not None})\n\n\ndef run(a):\n    post(a)\n'

const optionsOf = (language: LanguageId, was: string, is: string) =>
  newOptions(was, is, language, () => false, ignoringNone(SEND))?.map(
    ({ name, at, isField }) => `${name} ${at}${isField ? ' field' : ''}`,
  )

test.each<[LanguageId, was: string, is: string, options: string[]]>([
  ['typescript', 'pay(a: A) { run(a) }', 'pay(a: A, b?: B) { if (b) { send(b) } run(a) }', ['b 1']],
  ['typescript', 'pay(a) { run(a, true) }', 'pay(a, isNew = true) { run(a, isNew) }', ['isNew 1']],
  ['typescript', 'pay(a) { send(a); run(a) }', 'pay(a, b = true) { if (b) { send(a) } run(a) }', ['b 1']],
  [
    'python',
    'def pay(a):\n    send(a)\n    run(a)',
    'def pay(a, b=True):\n    if not b:\n        end()\n    if b:\n        send(a)\n    run(a)',
    ['b 1'],
  ],
  ['typescript', 'pay({ a }) { run({ a }) }', 'pay({ a, b }: C) { run({ a, b, ...(b && { c: 1 }) }) }', ['b 0 field']],
  ['typescript', 'pay(a) { run(a.id) }', 'pay(a, b) { run(a.isOpen && b ? a.key : a.id) }', ['b 1']],
  [
    'typescript',
    'function Order({ a }) { return <A a={a}><B /></A> }',
    'function Order({ a, b }) { return <A a={a} b={b}>{b && <C />}<B /></A> }',
    ['b 0 field'],
  ],
  [
    'typescript',
    'const Order = React.forwardRef<A, B>(({ a, ...c }, d) => <A b={a ? e : f} {...c} />)',
    'const Order = React.forwardRef<A, B>(({ a, b, ...c }, d) => <A b={a && !b ? e : f} {...c} />)',
    ['b 0 field'],
  ],
  ['typescript', 'pay() { run(5) }', "pay(size = 'small') { run(size === 'large' ? 60 : 5) }", ['size 0']],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b = []) { if (b.includes(a)) { end() } run(a) }', ['b 1']],
  ['python', 'def pay(self, a):\n    run(a)', 'def pay(self, a, b=""):\n    run(b or a)', ['b 1']],
  [
    'python',
    'def pay(a):\n    run(a)\n    return a',
    'def pay(a, b: B = None, *, c=None):\n    if a == 1 and b:\n        send(b)\n\n    run(c or a)\n    return a',
    ['b 1', 'c Infinity'],
  ],
  ['python', 'def pay(a):\n    send({"a": a})', 'def pay(a, b=None):\n    send({"a": a, "b": b})', ['b 1']],
])('finds options in %s that only matter if they are passed: %j, %j', (language, was, is, options) => {
  expect(optionsOf(language, was, is)).toEqual(options)
})

test.each<[LanguageId, was: string, is: string]>([
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b) { if (!b) { return } run(a) }'],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b) { if (b) { send(b) } else { send(a) } run(a) }'],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b = now()) { run(a, b) }'],
  ['typescript', 'pay(a) { send(a) }', 'pay(a, b = true) { if (b) { send(a) } else { run(a) } }'],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b) { if (b) { send(b) } run(a, 1) }'],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b) { run(b === undefined ? 1 : a) }'],
  ['typescript', 'pay(a) { run(a) }', "pay(a, b = '') { if (b !== undefined) { send(b) } run(a) }"],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b) { if (b.length > 0) { send(b) } run(a) }'],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b = false) { run(b ?? a) }'],
  ['typescript', 'pay(a) { run(a) }', 'pay(a, b) { if (save(a) && b) { send(b) } run(a) }'],
  ['typescript', 'pay(a) { run({ ...a }) }', 'pay(a, b) { run({ ...a, b }) }'],
  ['typescript', 'pay(a) { return a || c }', 'pay(a, b) { return a || b ? d : c }'],
  ['python', 'def pay(a):\n    run(a)', 'def pay(a, user):\n    run(a)'],
  ['python', 'def pay(a):\n    run({"a": a})', 'def pay(a, b=None):\n    run({"a": a, "b": b})'],
  ['python', 'def pay(a):\n    run(a)', 'def pay(a, verify=False):\n    run(a, verify=verify)'],
  ['python', 'def pay(a):\n    run(a)', 'def pay(a, b=None):\n    if b is None:\n        send(a)\n    run(a)'],
])('finds an effect on all callers in %s: %j, %j', (language, was, is) => {
  expect(optionsOf(language, was, is)).toBeUndefined()
})
