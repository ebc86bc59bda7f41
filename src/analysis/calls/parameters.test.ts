import { expect, test } from 'vitest'
import type { LanguageId } from '../../../common/records/profile.ts'
import { takesOldCalls } from './parameters.ts'

test.each<[LanguageId, before: string, after: string, isSo: boolean]>([
  ['typescript', '(id: string)', '(key: string | number)', true],
  ['typescript', '(id: string)', '(id: string, note: string)', false],
  ['typescript', '(total: number)', '(total: number, credit = 0)', false],
  ['typescript', '(id: string | number)', '(id: string)', false],
  ['typescript', '(row: any, done: () => void)', '(row: unknown, done: () => void = stop)', true],
  ['typescript', '(id?: string)', '(id: string)', false],
  ['typescript', '({ id }: { id: string })', '({ id, note }: { id: string; note?: string })', true],
  ['typescript', '({ id }: { id: string })', '({ id, note }: { id: string; note: string })', false],
  ['typescript', '({ id, size = 1 }: Props)', '({ id }: Props)', false],
  ['python', '(self, id)', '(self, id, note=None)', false],
  ['python', '(self, id=None)', '(self, id=0)', true],
  ['python', '(self, id)', '(self, key)', false],
  ['python', '(self, *, id, size)', '(self, *, size, id)', true],
  ['python', '(self, *, id)', '(self, *, id, size)', false],
  ['go', '(id string, w io.Writer)', '(key string, out io.Writer)', true],
  ['go', '(a, b int)', '(a int, b string)', false],
])('in %s, what called %s may call %s: %j', (language, before, after, isSo) => {
  const [old, now] = [before, after].map((list) => ({ list, text: `function pay${list} {}` }))
  expect(takesOldCalls(old!, now!, language)).toBe(isSo)
})
