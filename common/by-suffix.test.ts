import { expect, test } from 'vitest'
import { bySuffix } from './by-suffix.ts'

const files = new Set(['a/index.ts', 'b/index.ts', 'c/b/index.ts', 'only.ts', 'my-only.ts'])

test.each([
  ['/elsewhere/checkout/only.ts', 'only.ts'],
  ['/elsewhere/a/index.ts', 'a/index.ts'],
  ['/elsewhere/c/b/index.ts', 'c/b/index.ts'],
  ['/elsewhere/b/index.ts', null],
  ['/b/index.ts', null],
  ['/elsewhere/none.ts', null],
])('resolves %s to %s', (path, file) => {
  expect(bySuffix(path, files)).toBe(file)
})
