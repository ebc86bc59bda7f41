import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { commitAll, runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { readDiff } from '../../git/changes/diff.ts'
import { lookForHiddenText } from '../../git/files/hidden-text.ts'
import { listWorkingFiles, readWorking } from '../../git/files/working-files.ts'
import { commitOf } from '../../git/history/refs.ts'
import type { ChangedFile, Run } from './run.ts'
import { filesWith, linesWith, mayHold, type Search } from './search.ts'

scratchHome()

test('finds files and lines of the worktree', async () => {
  const repo = scratchRepo({
    'ü b.ts': 'const $store = 1\nrestored\n',
    'a.py': 'store\n',
    'dist/a.ts': 'store\n',
    'c.ts': '-Otrue (\n',
    'd.ts': "import 'schema-zod'\n",
  })
  writeFiles(repo, { 'a.py': '', 'new.ts': 'store\r\n' })
  const names = { patterns: ['$store', 'store'], as: 'words', globs: ['*.ts', '*.py'] } as const
  expect(filesWith(repo, names)).toEqual(['ü b.ts'])
  expect(await linesWith(repo, names)).toEqual([{ path: 'ü b.ts', line: 1, text: 'const $store = 1' }])
  // A configured pattern can't become an option of git, and an invalid one finds nothing.
  expect(filesWith(repo, { patterns: ['-Otrue ('], as: 'text', globs: [] })).toEqual(['c.ts'])
  expect(await linesWith(repo, { patterns: ['\\brestored\\b'], as: 'extended', globs: [] })).toMatchObject([
    { line: 2 },
  ])
  expect(filesWith(repo, { patterns: ["[a-z]a-z[a-z]+'"], as: 'extended', globs: [] })).toEqual(['d.ts'])
  expect(await linesWith(repo, { patterns: ['('], as: 'extended', globs: [] })).toEqual([])
  expect(filesWith(repo, { patterns: [], as: 'text', globs: [] })).toEqual([])
})

test('searches binary files only if git attributes hide source files', () => {
  const source = { 'src/a.ts': 'pay()\n', 'b.ts': 'pay()\n', 'clip.mp4': 'pay()\0' }
  const found = (attributes: Record<string, string>) => {
    const repo = scratchRepo({ ...source, ...attributes })
    lookForHiddenText(repo, listWorkingFiles(repo), ['*.ts'])
    return filesWith(repo, { patterns: ['pay'], as: 'words', globs: [] })
  }
  expect(found({ '.gitattributes': '*.mp4 binary\n' })).toEqual(['b.ts', 'src/a.ts'])
  const hidden = ['b.ts', 'clip.mp4', 'src/a.ts']
  expect(found({ 'src/.gitattributes': '* -diff\n' })).toEqual(hidden)
  expect(found({ '.gitattributes': `${'# Long.\n'.repeat(140_000)}* -diff\n` })).toEqual(hidden)
})

const SEARCHES: Search[] = [
  { patterns: ['store'], as: 'words', globs: [] },
  // At "store-cards", git tries the longer name, which isn't a whole word, and not the shorter one.
  { patterns: ['store', 'store-card'], as: 'words', globs: ['*.ts'] },
  { patterns: ['$store', 'tor'], as: 'words', globs: [] },
  { patterns: ['tore-', 'a.b'], as: 'text', globs: ['*.ts', '*.py'] },
  { patterns: ['\\([[:space:]]*"', '^end$', 'x[^y]z'], as: 'extended', globs: [] },
]

test.each([
  ['little code', 1],
  ['more code than we search ourselves', 260_000],
])('finds the same files as git in each worktree, in the same order: %s', { timeout: 600_000 }, (_, length) => {
  const repo = scratchRepo({
    'a.ts': 'a $store\n',
    'b/c.ts': 'store\n',
    'b-c.ts': 'restored, a_store, store_b\n',
    'card.ts': 'store-cards\n',
    'dist/a.ts': 'store\n',
    'e.py': 'get("store")\nx\nz\n',
    'f.ts': 'get(\n  "store-")\n',
    'g.ts': 'store\0',
    'h.ts': 'the\nend\n',
    'i.ts': 'nothing, so far\n',
    'j.ts': 'axb store\n',
    'long.ts': `${'-'.repeat(99)}\n`.repeat(length),
  })
  symlinkSync('a store', join(repo, 'link.ts'))
  commitAll(repo)
  const commit = commitOf(repo, 'HEAD')
  const expectSame = () => {
    const files = readDiff(repo, commit).map((file) => ({ ...file, content: readWorking(repo, file.path) }))
    const changed = files.map(({ path }) => path)
    for (const search of SEARCHES)
      for (const most of [2, 100]) {
        const expected = [...new Set([...filesWith(repo, search).slice(0, most), ...changed])]
        const known: Run['known'] = (path, reading) => reading(readWorking(repo, path), path)
        expect(mayHold({ repo, commit, known, files: files as ChangedFile[], unread: [] }, search, most)).toEqual(
          expected,
        )
      }
  }
  expectSame()
  writeFiles(repo, { 'a.ts': '', 'i.ts': 'a store\n', 'new.ts': 'store\n' })
  runGit(repo, 'mv', 'b/c.ts', 'z.ts')
  rmSync(join(repo, 'j.ts'))
  expectSame()
})

test('finds files again that were edited during an earlier search of a large codebase', () => {
  const repo = scratchRepo({ 'a.ts': 'store\n', 'b.ts': 'store\n', 'long.ts': `${'-'.repeat(99)}\n`.repeat(260_000) })
  const known: Run['known'] = (path, reading) => reading(readWorking(repo, path), path)
  const find = () => mayHold({ repo, commit: commitOf(repo, 'HEAD'), known, files: [], unread: [] }, SEARCHES[0]!)
  writeFiles(repo, { 'a.ts': '' })
  expect(find()).toEqual(['b.ts'])
  writeFiles(repo, { 'a.ts': 'store\n' })
  expect(find()).toEqual(['a.ts', 'b.ts'])
})
