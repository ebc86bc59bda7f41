import { afterEach, expect, test, vi } from 'vitest'
import { flag, readJson, writeJson } from './storage.ts'

afterEach(() => vi.unstubAllGlobals())

function storage(kept: Record<string, string>) {
  const setItem = (key: string, text: string) => {
    kept[key] = text
  }
  const removeItem = (key: string) => {
    delete kept[key]
  }
  vi.stubGlobal('localStorage', { getItem: (key: string) => kept[key] ?? null, setItem, removeItem })
  return kept
}

test('returns the default for invalid JSON and for values of another type', () => {
  storage({ list: '["a"]', broken: '["a', other: '{"a":1}', empty: 'null', text: '"word"' })
  expect(readJson('list', [] as string[])).toEqual(['a'])
  for (const key of ['broken', 'other', 'empty', 'none', 'text']) expect(readJson(key, ['start'])).toEqual(['start'])
  expect(readJson<string | null>('text', null)).toBe('word')
})

test('works without storage', () => {
  const off = () => {
    throw new Error('denied')
  }
  vi.stubGlobal('localStorage', { getItem: off, setItem: off, removeItem: off })
  writeJson('a', 1)
  writeJson('a', undefined)
  const wide = flag('wide', true)
  wide.on = false
  expect([readJson('a', 2), wide.on]).toEqual([2, false])
})

test('stores a flag as 1 or 0', () => {
  const kept = storage({ old: '1', odd: 'yes' })
  const [old, odd, fresh] = [flag('old', false), flag('odd', true), flag('fresh', true)]
  expect([old.on, odd.on, fresh.on]).toEqual([true, false, true])
  fresh.on = false
  expect([kept.fresh, flag('fresh', true).on]).toEqual(['0', false])
  writeJson('old', undefined)
  expect(Object.keys(kept)).toEqual(['odd', 'fresh'])
})
