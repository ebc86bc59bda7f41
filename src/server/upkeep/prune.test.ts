import { existsSync, utimesSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { keepSnapshot } from '../../base/state/hash-store.ts'
import { home } from '../../base/state/home.ts'
import { saveComments } from '../../comments/comment-file.ts'
import { allComments, swapComments } from '../../comments/past-comments.ts'
import { keepState } from '../../comments/worktree-snapshots.ts'
import { loadAdded, saveAdded } from '../../work/change/added-work.ts'
import { saveSnapshots } from '../../work/change/work-state.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'
import { prune } from './prune.ts'

const age = (file: string, days: number) => {
  const time = Date.now() / 1000 - days * 24 * 60 * 60
  utimesSync(file, time, time)
}

const snapshot = (text: string, days: number) => {
  const hash = keepSnapshot(Buffer.from(text))
  age(home('snapshots', hash), days)
  return hash
}

test('removes only unused files, and none before all worktrees have been checked', async () => {
  const worktree = scratchFolder()
  const [viewed, answered, baseline] = ['viewed', 'answered', 'baseline'].map((text) => snapshot(text, 100))
  const [recent, unused] = [snapshot('recent', 6), snapshot('unused', 8)]
  saveSnapshots('gone', { 'a.ts': viewed!, 'a.ts\0at': '1' })
  const turn = { by: 'agent', text: '', at: '', kind: 'reply', span: { from: {}, to: { 'a.ts': answered! } } } as const
  const comment: Comment = { id: '1', text: '', target: {}, status: 'open', createdAt: '', turns: [turn] }
  const state = keepState({ 'a.ts': baseline! })
  age(home('snapshots', state), 100)
  const images = [{ hash: 'shown', ext: 'png', name: 'a.png' } as const]
  saveComments(worktree, [{ ...comment, images, baseline: state }])
  saveAdded(['known', 'gone'], true)
  writeFiles(home('stories', 'shop'), { old: '', new: '' })
  age(home('stories', 'shop', 'old'), 31)

  const tracker = (isSorted: boolean, ids = ['known']) => {
    const changes = new Map(ids.map((id) => [id, { id, path: worktree }]))
    return {
      isSorted,
      changes,
      whenChecked: async () => {},
      get: (id: string) => changes.get(id),
      forgetGone: () => {},
    } as unknown as WorkTracker
  }
  const [shown, forgotten] = ['shown', 'forgotten'].map((name) => home('assets', `${name}.png`))
  writeFiles(home('assets'), { 'shown.png': '', 'forgotten.png': '' })
  for (const file of [shown!, forgotten!]) age(file, 40)
  const kept = () => [viewed, answered, baseline, recent, unused].map((hash) => existsSync(home('snapshots', hash!)))
  await prune(tracker(false))
  expect([kept(), loadAdded().size]).toEqual([[true, true, true, true, true], 2])
  await prune(tracker(true))
  expect([kept(), [...loadAdded()]]).toEqual([[true, true, true, true, false], ['known']])
  expect([state, 'x'].map((name) => existsSync(home('snapshots', name)))).toEqual([true, false])
  expect([shown, forgotten].map((file) => existsSync(file!))).toEqual([true, false])
  expect(['old', 'new'].map((name) => existsSync(home('stories', 'shop', name)))).toEqual([false, true])

  swapComments('known', worktree, 'one', 'next task')
  for (const file of [shown!, home('changes', 'known.comments.json')]) age(file, 40)
  await prune(tracker(true))
  expect([kept(), existsSync(shown!)]).toEqual([[true, true, true, true, false], true])
  expect(allComments({ id: 'known', path: worktree })).toHaveLength(1)
  // The project is removed from the list, or its drive isn't connected.
  await prune(tracker(true, []))
  expect(allComments({ id: 'known', path: worktree })).toHaveLength(1)
})
