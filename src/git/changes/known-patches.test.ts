import { appendFileSync, chmodSync, readFileSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import {
  idOf,
  runGit,
  scratchFolder,
  scratchHome,
  scratchRepo,
  scratchWorktree,
  writeFiles,
} from '../../../test/support/scratch.ts'
import { CACHE_BUDGET, LruCache } from '../../base/lru-cache.ts'
import { indexState, listIndex } from '../files/index-listing.ts'
import type { Change } from './change.ts'
import { readDiff } from './diff.ts'
import { identityOf } from './known-patches.ts'
import { findChanges } from './listed-changes.ts'
import { readNumstat } from './numstat.ts'
import { readChanges } from './patches.ts'
import { readStatus } from './status.ts'

scratchHome()

// Recently changed files aren't cached yet.
const settled = () => wait(150)

/** Git also prints the blob ids of changed files if it had to read them. */
const withoutBlob = ({ after: _, ...change }: Change) => change

const TEXT = Array.from({ length: 40 }, (_, n) => `line ${n}\n`).join('')

test('reuses a cached diff only if nothing that affects it has changed', async () => {
  const repo = scratchRepo({
    'a.ts': TEXT,
    'b "b".ts': TEXT,
    'old.ts': `${TEXT}old\n`,
    'run.sh': 'run\n',
    'mac.txt': 'one\ntwo\n',
    'pixel.png': 'a\0',
    'type.py': `class A:\n    def b(self):\n${'        x = 1\n'.repeat(9)}        last = 1\n`,
  })
  runGit(repo, 'checkout', '--quiet', '-b', 'task')
  const edit = (path: string, from: string, to: string) =>
    writeFiles(repo, { [path]: readFileSync(join(repo, path), 'utf8').replace(from, to) })
  const commit = () => runGit(repo, 'commit', '--quiet', '--all', '--message', 'Work')
  const editLongAgo = (from: string, to: string) => {
    edit('a.ts', from, to)
    utimesSync(join(repo, 'a.ts'), 1000, 1000)
  }

  const steps: Record<string, () => void> = {
    'edits of three files': () => {
      editLongAgo('line 7', 'seven')
      edit('b "b".ts', 'line 8', 'eight')
      edit('type.py', 'last', 'latest')
    },
    'a file is as long and as old as before': () => editLongAgo('seven', 'SEVEN'),
    'one edit is staged, and another one follows': () => {
      runGit(repo, 'add', 'a.ts')
      edit('a.ts', 'line 30', 'thirty')
    },
    'all is committed': commit,
    'a file may be run': () => chmodSync(join(repo, 'run.sh'), 0o755),
    'a file moves': () => runGit(repo, 'mv', 'old.ts', 'new.ts'),
    'it is edited there': () => edit('new.ts', 'line 3', 'three'),
    'another file takes its place': () => writeFiles(repo, { 'old.ts': 'other\n' }),
    'that one is added': () => runGit(repo, 'add', '--all'),
    'a file becomes a link': () => {
      rmSync(join(repo, 'run.sh'))
      symlinkSync('a.ts', join(repo, 'run.sh'))
    },
    'a file has other line ends': () => writeFiles(repo, { 'mac.txt': 'one\r\ntwo\r\n' }),
    'line ends no longer count': () => void runGit(repo, 'config', 'core.autocrlf', 'input'),
    'they do again': () => void runGit(repo, 'config', '--unset', 'core.autocrlf'),
    'attributes name a language': () => writeFiles(repo, { '.gitattributes': '*.py diff=python\n' }),
    'attributes pass source for binary': () => writeFiles(repo, { '.gitattributes': '* binary\n' }),
    'an image and hidden source change': () => {
      writeFiles(repo, { 'pixel.png': 'b\0' })
      edit('a.ts', 'line 20', 'twenty')
    },
    'the attributes lead nowhere': () => {
      rmSync(join(repo, '.gitattributes'))
      symlinkSync('.gitattributes', join(repo, '.gitattributes'))
    },
    'the attributes go': () => rmSync(join(repo, '.gitattributes')),
    'the base moves': () => {
      runGit(repo, 'add', '--all')
      commit()
      runGit(repo, 'checkout', '--quiet', 'main')
      edit('a.ts', 'line 1\n', 'first\n')
      edit('b "b".ts', 'line 8', 'ate')
      commit()
      runGit(repo, 'checkout', '--quiet', 'task')
    },
    'a merge leaves a conflict': () => expect(() => runGit(repo, 'merge', 'main')).toThrow(),
    'it is solved': () => {
      writeFiles(repo, { 'b "b".ts': TEXT })
      runGit(repo, 'add', '--all')
      commit()
    },
  }
  for (const [step, change] of Object.entries(steps)) {
    change()
    const main = idOf(repo, 'main')
    await settled()
    expect(
      listIndex(repo, { entries: await readStatus(repo), index: indexState(repo), readAt: Date.now() }),
      step,
    ).toEqual(listIndex(repo))
    const changes = readChanges(repo, main).map(withoutBlob)
    for (const _ of [1, 2]) {
      const found = findChanges(repo, main, listIndex(repo).staged)
      expect(found.map(withoutBlob), step).toEqual(changes)
    }
    const tell = async (files: typeof readDiff, counts: typeof readNumstat) => [
      files(repo, main),
      [...(await counts(repo, main))],
    ]
    await tell(readDiff, readNumstat)
    const remembered = await tell(readDiff, readNumstat)
    vi.resetModules()
    const fresh = { ...(await import('./diff.ts')), ...(await import('./numstat.ts')) }
    expect(remembered, step).toEqual(await tell(fresh.readDiff, fresh.readNumstat))
  }
}, 240_000)

test('asks git only for new patches, across worktrees and commits', async () => {
  const files = Object.fromEntries(Array.from('abcdef', (name) => [`${name}.ts`, TEXT]))
  const repo = scratchRepo(files)
  const main = idOf(repo)
  for (const path of Object.keys(files)) appendFileSync(join(repo, path), 'more\n')
  await settled()
  const first = readDiff(repo, main)
  appendFileSync(join(repo, 'c.ts'), 'still more\n')
  const trace = join(scratchFolder(), 'trace')
  process.env.GIT_TRACE = trace
  const second = readDiff(repo, main)
  delete process.env.GIT_TRACE
  expect(Array.from(readFileSync(trace, 'utf8').matchAll(/built-in: git (\S+)/g), ([, name]) => name)).toEqual([
    'ls-files',
    'diff',
  ])
  const isSame = (before = first, after = second) =>
    before.map(({ hunks }, n) => identityOf(hunks) === identityOf(after[n]!.hunks))
  expect(isSame()).toEqual([true, true, false, true, true, true])
  // Findings stay valid if a patch has to be read again.
  LruCache.limitAll(0)
  expect(isSame(second, readDiff(repo, main))).toEqual(Array(6).fill(true))
  LruCache.limitAll(CACHE_BUDGET)

  runGit(repo, 'commit', '--quiet', '--all', '--message', 'Work')
  const other = scratchWorktree(repo, 'other')
  expect(isSame(second, readDiff(other, main))).toEqual(Array(6).fill(true))

  // The index still contains the edit, but the worktree doesn't.
  writeFiles(repo, { 'a.ts': TEXT })
  expect(readDiff(repo, main).map(({ path }) => path)).toEqual(['b.ts', 'c.ts', 'd.ts', 'e.ts', 'f.ts'])
})
