import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { idOf, runGit, scratchFolder, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { home } from '../base/state/home.ts'
import { baseSnapshot, changesBetween, workingSnapshot, worktreeState } from './worktree-snapshots.ts'

const sha1 = (text: string) => createHash('sha1').update(text).digest('hex')

test('contains all changed files by name, and nothing from outside the worktree', async () => {
  const outside = scratchFolder()
  writeFiles(outside, { 'secret.txt': 'secret' })
  const repo = scratchRepo({ 'ü b.txt': 'a', 'gone.txt': 'a', 'same.txt': 'a', 'link.txt': 'a' })
  writeFiles(repo, {
    'ü b.txt': 'b',
    'new.txt': 'new',
    '.quillmap/comments.json': '[]',
    ['__proto__']: 'c',
  })
  rmSync(join(repo, 'gone.txt'))
  rmSync(join(repo, 'link.txt'))
  symlinkSync(join(outside, 'secret.txt'), join(repo, 'link.txt'))
  symlinkSync(join(outside, 'secret.txt'), join(repo, 'new-link.txt'))
  const state = await worktreeState(repo, 'HEAD')
  expect(Object.entries(state).sort()).toEqual([
    ['__proto__', sha1('c')],
    ['gone.txt', ''],
    ['link.txt', ''],
    ['new-link.txt', sha1(join(outside, 'secret.txt'))],
    ['new.txt', sha1('new')],
    ['ü b.txt', sha1('b')],
  ])
  expect(readdirSync(home('snapshots'))).not.toContain(sha1('secret'))
  expect(readFileSync(home('snapshots', sha1('new')), 'utf8')).toBe('new')
})

test('reads a file again only if it has changed or its snapshot is gone', async () => {
  const repo = scratchRepo({})
  const file = join(repo, 'a.txt')
  const write = (text: string, second: number) => {
    writeFiles(repo, { 'a.txt': text })
    utimesSync(file, second, second)
  }
  write('1', 1000)
  await worktreeState(repo, 'HEAD')
  rmSync(home('snapshots', sha1('1')))
  expect([await worktreeState(repo, 'HEAD'), existsSync(home('snapshots', sha1('1')))]).toEqual([
    { 'a.txt': sha1('1') },
    true,
  ])
  write('2', 1000)
  expect(await worktreeState(repo, 'HEAD')).toEqual({ 'a.txt': sha1('2') })
})

test('counts the lines that an answer has changed in each file', async () => {
  const lines = (...names: string[]) => names.map((name) => `${name}\n`).join('')
  const repo = scratchRepo({
    'at-base.txt': lines('a', 'b'),
    'back.txt': lines('a', 'b'),
    'deleted.txt': lines('a', 'b', 'c'),
    'edited.txt': 'a',
    'same.txt': 'a',
  })
  const base = idOf(repo)
  writeFiles(repo, {
    'back.txt': lines('a', 'x', 'y'),
    'edited.txt': lines('a', 'b'),
    'same.txt': 'b',
    'removed.txt': lines('a', 'b'),
  })
  const before = await worktreeState(repo, base)
  writeFiles(repo, {
    'at-base.txt': lines('a', 'c', 'd'),
    'back.txt': lines('a', 'b'),
    'edited.txt': lines('a', 'c', 'd'),
    'new.txt': 'a\nb',
    'new.bin': 'a\0\n',
    'staged.txt': 'a',
  })
  for (const name of ['deleted.txt', 'removed.txt']) rmSync(join(repo, name))
  runGit(repo, 'add', 'staged.txt')
  const now = await worktreeState(repo, base)
  expect(await changesBetween(repo, base, before, now)).toEqual([
    { file: 'at-base.txt', added: 2, removed: 1 },
    { file: 'back.txt', added: 1, removed: 2 },
    { file: 'deleted.txt', added: 0, removed: 3 },
    { file: 'edited.txt', added: 2, removed: 1 },
    { file: 'new.txt', added: 2, removed: 0 },
    { file: 'removed.txt', added: 0, removed: 2 },
    { file: 'staged.txt', added: 1, removed: 0 },
  ])
  expect(await workingSnapshot(repo, 'back.txt')).toBe(sha1(lines('a', 'b')))
  expect(await workingSnapshot(repo, 'removed.txt')).toBe('')
})

test('stores the base version of a file byte for byte', async () => {
  const repo = scratchRepo({})
  const bytes = Buffer.from([0, 255, 10, 200])
  writeFileSync(join(repo, 'a.bin'), bytes)
  runGit(repo, 'add', 'a.bin')
  runGit(repo, 'commit', '--quiet', '--message', 'a')
  expect(readFileSync(home('snapshots', await baseSnapshot(repo, 'HEAD', 'a.bin')))).toEqual(bytes)
  expect(await baseSnapshot(repo, 'HEAD', 'gone.txt')).toBe('')
  expect(await baseSnapshot(repo, '--all', 'a.bin')).toBe('')
})
