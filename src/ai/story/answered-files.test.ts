import { expect, test } from 'vitest'
import { filesIn } from './answered-files.ts'

test('reads the files in an answer, whatever else it contains', () => {
  const files = [
    { path: 'a.ts', role: ' Cart ', what: 'Adds `{x}`', link: 'b.ts', quote: '' },
    { path: 'b.ts', change: 'Adds y', why: 'So', source_kind: 'commit', source_ref: 'abc', quote: 'Said "so"' },
    { path: 3 },
    null,
  ]
  const read = [
    { path: 'a.ts', role: 'Cart', change: 'Adds `{x}`', why: '', link: 'b.ts' },
    {
      path: 'b.ts',
      role: '',
      change: 'Adds y',
      why: 'So',
      source: { kind: 'commit', ref: 'abc', quote: 'Said "so"' },
    },
  ]
  const answer = JSON.stringify({ files })
  expect(filesIn(answer)).toEqual(read)
  // An answer that is cut off still yields its complete files.
  expect(filesIn(answer.slice(0, answer.indexOf('3}')))).toEqual(read)
  expect(filesIn(JSON.stringify(files.slice(0, 2)))).toEqual(read)
  for (const other of ['', '[]', 'null', '{"files": "a.ts"}']) expect(filesIn(other)).toEqual([])
})
