import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { commitOf } from '../../git/refs.ts'
import type { ChangedFile } from './run.ts'
import { filesWith, linesWith, mayHold } from './search.ts'

scratchHome()

test('finds files and lines of the worktree', async () => {
  const repo = scratchRepo({
    'ü b.ts': 'const $store = 1\nrestored\n',
    'a.py': 'store\n',
    'dist/a.ts': 'store\n',
    'c.ts': '-Otrue (\n',
  })
  writeFiles(repo, { 'a.py': '', 'new.ts': 'store\r\n' })
  const names = { patterns: ['$store', 'store'], as: 'words', globs: ['*.ts', '*.py'] } as const
  expect(filesWith(repo, names)).toEqual(['ü b.ts'])
  expect(await linesWith(repo, names)).toEqual([{ path: 'ü b.ts', line: 1, text: 'const $store = 1' }])
  // A pattern from somebody's configuration is no option, and an odd one finds nothing.
  expect(filesWith(repo, { patterns: ['-Otrue ('], as: 'text', globs: [] })).toEqual(['c.ts'])
  expect(await linesWith(repo, { patterns: ['\\brestored\\b'], as: 'extended', globs: [] })).toMatchObject([
    { line: 2 },
  ])
  expect(await linesWith(repo, { patterns: ['('], as: 'extended', globs: [] })).toEqual([])
  expect(filesWith(repo, { patterns: [], as: 'text', globs: [] })).toEqual([])
})

test('a remembered search still finds what a change has put back since', () => {
  const repo = scratchRepo({ 'a.ts': 'store\n', 'b.ts': 'store\n', 'c.ts': '' })
  const search = { patterns: ['store'], as: 'words', globs: [] } as const
  const commit = commitOf(repo, 'HEAD')
  const found = (...changed: string[]) =>
    mayHold({ repo, commit, files: changed.map((path) => ({ path })) as ChangedFile[] }, search).sort()
  writeFiles(repo, { 'b.ts': '' })
  expect(found('b.ts')).toEqual(['a.ts', 'b.ts'])
  writeFiles(repo, { 'b.ts': 'store\n', 'c.ts': 'store\n' })
  expect(found('c.ts')).toEqual(['a.ts', 'b.ts', 'c.ts'])
})
