import { mkdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { scratchRepo } from '../../../test/support/scratch.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { home } from '../../base/state/home.ts'
import { commentFile, readComments } from '../../comments/comment-file.ts'
import { add } from '../../comments/comments.ts'
import { identityOf } from '../../git/worktree/repo-root.ts'
import { ChangeNames, signsOf } from './change-names.ts'
import { loadDismissed, loadNotAProblem, loadViewed, saveDismissed, saveNotAProblem, saveViewed } from './work-state.ts'

const FIRST = { 'a.ts': '-old a\n+const a = 1\n+const b = 2', 'b.ts': '-old b\n+open(a)' }

const signs = (files: Record<string, string>) =>
  signsOf(
    Object.entries(files).map(([path, lines]) => {
      return { path, layer: 'other', status: 'modified', added: 1, removed: 1, hunks: [hunk(1, 1, lines)] }
    }),
  )

test.each([
  ['one of its files is rewritten', true, { ...FIRST, 'b.ts': '-old b\n+close(a)' }, 'main'],
  ['it grows', true, { ...FIRST, 'c.ts': '+c()', 'd.ts': '+d()', 'e.ts': '+e()' }, 'main'],
  ['it continues on another branch', true, { ...FIRST, 'b.ts': '-old b\n+open(a)\n+close(b)' }, 'other'],
  ['other files are changed', false, { 'c.ts': '+c()', 'd.ts': '+d()' }, 'main'],
  ['most of its files are reverted', false, { 'c.ts': '+c()' }, 'main'],
  [
    'the same files are changed for another task',
    false,
    { 'a.ts': '-old a\n+play()', 'b.ts': '-old b\n+stop()' },
    'other',
  ],
])('keeps the name of a change when %s: %s', (what, isSame, files, place) => {
  // The second instance stands for the engine after a restart.
  const [before, now] = [new ChangeNames({ persist: true }), new ChangeNames({ persist: true })]
  const { name } = before.note(what, 'main', signs(FIRST))
  expect(now.note(what, place, signs(files)).name === name).toBe(isSame)
})

test('keeps a change that begins before the signs of the earlier one are stored', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const names = new ChangeNames({ persist: true })
  const next = () => names.note('s', 'main|2', signs({ 'd.ts': '+play()' }))
  names.note('s', 'main|1', signs(FIRST))
  names.note('s', 'main|1', signs({ ...FIRST, 'c.ts': '+c()' }))
  const { name } = next()
  vi.runAllTimers()
  expect(next()).toEqual({ name })
})

test('starts the next task of a folder without marks, and restores the earlier ones when their change comes back', () => {
  const names = new ChangeNames({ persist: true })
  const marks = () => [loadViewed().w, loadDismissed().w, loadNotAProblem('w')]
  // As in versions without change names.
  saveViewed('w', { 'a.ts': 'h1' })
  const first = names.note('w', 'main|1', signs(FIRST)).name
  saveDismissed('w', ['issue'])
  saveNotAProblem('w', 'Slow', true)

  const next = { 'a.ts': '-const a = 1\n+play()' }
  names.note('w', 'main|2', signs(next))
  expect(marks()).toEqual([undefined, undefined, []])
  saveViewed('w', { 'a.ts': 'h2' })

  expect(names.note('w', 'main|1', signs(FIRST)).name).toBe(first)
  expect(marks()).toEqual([{ 'a.ts': 'h1' }, ['issue'], ['Slow']])
  names.note('w', 'main|2', signs(next))
  expect(marks()).toEqual([{ 'a.ts': 'h2' }, undefined, []])
})

test('stores the comments when the next task begins on another branch, but not when the agent starts over', () => {
  const names = new ChangeNames({ persist: true })
  const worktree = scratchRepo({ 'a.ts': '' })
  const next = signs({ 'c.ts': '+c()' })
  const commentsAfter = (place: string, files: typeof next) => {
    names.note('v', place, files, worktree)
    return readComments(worktree).length
  }
  commentsAfter('main|1', signs(FIRST))
  add(worktree, { text: 'Start over' })
  expect(commentsAfter('main|1', next)).toBe(1)

  const other = signs({ 'd.ts': '+d()' })
  const stored = home('changes', 'v.comments.json')
  // The comments can't be stored, so the next analysis tries again.
  mkdirSync(stored)
  expect(commentsAfter('other|1', other)).toBe(1)
  rmdirSync(stored)
  expect(commentsAfter('other|1', other)).toBe(0)
  expect(commentsAfter('main|1', next)).toBe(1)
})

test('keeps the comments and marks of all changes when the folder is renamed', () => {
  const before = scratchRepo({ 'a.ts': '' })
  const note = (worktree: string, branch: string) => {
    const place = `${branch}|1|${identityOf(worktree)}`
    new ChangeNames({ persist: true }).note(
      changeIdOf(worktree),
      place,
      signs({ [`${branch}.ts`]: `+${branch}()` }),
      worktree,
    )
  }
  for (const branch of ['one', 'two']) {
    note(before, branch)
    add(before, { text: branch })
    saveViewed(changeIdOf(before), { [`${branch}.ts`]: 'h' })
  }
  const after = `${before}-renamed`
  renameSync(before, after)
  onTestFinished(() => rmSync(after, { recursive: true }))
  const kept = () => [readComments(after).map(({ text }) => text), loadViewed()[changeIdOf(after)]]
  note(after, 'two')
  expect(kept()).toEqual([['two'], { 'two.ts': 'h' }])
  note(after, 'one')
  expect(kept()).toEqual([['one'], { 'one.ts': 'h' }])
})

test.each([
  ['the comment file', commentFile],
  ['the names', (worktree: string) => home('changes', `${changeIdOf(worktree)}.json`)],
])("loses and mixes up no comments if %s can't be written when a change comes back", (_, fileIn) => {
  const worktree = scratchRepo({ 'a.ts': '' })
  const note = (branch: string) => {
    const files = signs({ [`${branch}.ts`]: `+${branch}()` })
    new ChangeNames({ persist: true }).note(changeIdOf(worktree), branch, files, worktree)
  }
  const texts = () => readComments(worktree).map(({ text }) => text)
  for (const branch of ['one', 'two']) {
    note(branch)
    add(worktree, { text: branch })
  }
  const file = fileIn(worktree)
  const before = readFileSync(file)
  rmSync(file)
  mkdirSync(file)
  note('one')
  rmdirSync(file)
  writeFileSync(file, before)
  note('one')
  expect(texts()).toEqual(['one'])
  note('two')
  expect(texts()).toEqual(['two'])
})
