import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { parseObjects, textsAt } from './texts-at.ts'

scratchHome()

test('reads many files of a commit at once, whatever they contain', () => {
  const files = { 'ü b.txt': 'ä\n\n', 'sub/empty.txt': '', 'last.txt': 'no line end' }
  const repo = scratchRepo(files)
  writeFiles(repo, { 'last.txt': 'changed' })
  const paths = ['ü b.txt', 'gone.txt', 'sub', 'two\nlines', 'sub/empty.txt', 'last.txt']
  expect(Object.fromEntries(textsAt(repo, 'HEAD', paths))).toEqual(files)
  expect(textsAt(repo, 'no-such', paths).size).toBe(0)
})

test('parses only complete objects if the output is cut off', () => {
  const output = Buffer.from(`${'a'.repeat(40)} blob 2\nab\nHEAD:x missing\n${'b'.repeat(40)} blob 9\nabc`)
  expect(parseObjects(output)).toEqual(['ab', undefined])
})
