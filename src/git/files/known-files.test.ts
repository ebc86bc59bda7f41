import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { idOf, scratchHome, scratchRepo, scratchWorktree, writeFiles } from '../../../test/support/scratch.ts'
import { knownFiles } from './known-files.ts'

scratchHome()

test('reads a file again only if it has changed, even in a second worktree', () => {
  const repo = scratchRepo({ 'a.ts': 'a', 'b.ts': 'b' })
  const worktree = scratchWorktree(repo)
  writeFiles(worktree, { 'b.ts': 'other' })
  const read: string[] = []
  const reading = (text: string, path: string) => {
    read.push(`${path}: ${text}`)
    return [text]
  }
  const all = (root: string) => {
    const known = knownFiles(root, ['*.ts'])
    return ['a.ts', 'b.ts', 'new.ts'].flatMap((path) => known(path, reading))
  }
  writeFiles(repo, { 'new.ts': 'new' })
  expect(all(repo)).toEqual(['a', 'b', 'new'])
  expect(all(worktree)).toEqual(['a', 'other', ''])
  expect(read.splice(0)).toEqual(['a.ts: a', 'b.ts: b', 'new.ts: new', 'b.ts: other', 'new.ts: '])
  appendFileSync(join(repo, 'new.ts'), 'er')
  appendFileSync(join(repo, 'a.ts'), 'a')
  expect(all(repo)).toEqual(['aa', 'b', 'newer'])
  expect(read).toEqual(['a.ts: aa', 'new.ts: newer'])
  expect(knownFiles(repo, ['*.ts'])('a.ts', (text) => text.length)).toBe(2)
})

test('reads a file again that was edited after git listed the unchanged ones', () => {
  const repo = scratchRepo({ 'a.ts': 'a', 'b.ts': 'before' })
  const text = (text: string) => text
  const all = () => ['a.ts', 'b.ts'].map((path) => knownFiles(repo, ['*.ts'])(path, text))
  expect(all()).toEqual(['a', 'before'])
  const known = knownFiles(repo, ['*.ts'])
  known('a.ts', text)
  writeFiles(repo, { 'b.ts': 'now' })
  // Results are only cached once the file hasn't changed for a moment.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 150)
  known('b.ts', text)
  expect(all()).toEqual(['a', 'now'])
})

test('keeps the results of a changed file apart from those of its old blob', () => {
  const repo = scratchRepo({ 'a.ts': 'before' })
  const blob = idOf(repo, 'HEAD:a.ts')
  const find = (text: string, ...readings: ((text: string) => unknown)[]) => {
    const known = knownFiles(repo, ['*.ts'], { readText: () => text, blobAt: () => blob })
    return readings.map((reading) => known('a.ts', reading))
  }
  const length = (text: string) => text.length
  const first = (text: string) => text[0]
  expect(find('before', length)).toEqual([6])
  expect(find('now', first, length)).toEqual(['n', 3])
  expect(find('before', first, length)).toEqual(['b', 6])
})
