import { expect, test } from 'vitest'
import { heapMb } from '../../../test/support/heap.ts'
import { Findings } from './findings.ts'

test('recomputes a finding if one of its answers has changed, also through other findings', () => {
  const made: string[] = []
  const run = (texts: Record<string, string>) => {
    const findings = new Findings()
    const textOf = findings.source('text', (path) => texts[path])
    const keep = (name: string, find: () => unknown) =>
      findings.keep(name, () => {
        made.push(name)
        return find()
      })
    const lengthOf = (path: string) => keep(`length of ${path}`, () => textOf(path)?.length)
    const lines = findings.once(() => textOf('b')?.split('\n'))
    keep('both', () => [lengthOf('a'), lengthOf('b')])
    keep('lines', () => lines()?.length)
    return made.splice(0)
  }
  expect(run({ a: 'one', b: 'two' })).toEqual(['both', 'length of a', 'length of b', 'lines'])
  expect(run({ a: 'one', b: 'two' })).toEqual([])
  expect(run({ a: 'three', b: 'two' })).toEqual(['both', 'length of a'])
  expect(run({ a: 'three', b: 'four', c: '' })).toEqual(['both', 'length of b', 'lines'])
})

test('keeps names from a text in memory, but not the text', () => {
  const findings = new Findings()
  const before = heapMb()
  for (let n = 0; n < 100; n++) {
    const nameIn = () =>
      Buffer.alloc(2 ** 20, `functionWithALongName${n} `)
        .toString()
        .slice(0, 24)
    expect(findings.keep(nameIn(), () => new Map([[nameIn(), [{ name: nameIn() }]]])).size).toBe(1)
  }
  expect(heapMb() - before).toBeLessThan(30)
})

test('keeps members with any name', () => {
  const callers = Object.fromEntries(['__proto__', 'constructor'].map((name) => [name, ['app.ts']]))
  expect(new Findings().keep('callers', () => callers)).toEqual(callers)
  expect(Object.keys(new Findings().keep('callers', () => ({})))).toEqual(['__proto__', 'constructor'])
})
