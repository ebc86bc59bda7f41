import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import {
  commitAll,
  idOf,
  runGit,
  scratchHome,
  scratchRepo,
  scratchWorktree,
  writeFiles,
} from '../../../test/support/scratch.ts'
import { commitOf, resolveBase } from '../history/refs.ts'
import { settingsOf } from './settings.ts'

const home = scratchHome()

test('caches settings and resolved refs until they change', async () => {
  const main = scratchRepo({ a: 'a' })
  const task = scratchWorktree(main)
  const seen = async () => {
    // Results aren't cached yet if something has changed recently.
    await wait(150)
    const [first, again] = [0, 1].map(() => {
      const { values } = settingsOf(task)
      return [resolveBase(task), commitOf(task, 'HEAD'), values.get('remote.origin.url'), values.get('diff.algorithm')]
    })
    expect(again).toEqual(first)
    return first
  }
  const start = idOf(main)
  expect(await seen()).toEqual([start, start, undefined, undefined])
  const done = commitAll(task)
  runGit(main, 'config', 'remote.origin.url', 'here')
  expect(await seen()).toEqual([start, done, 'here', undefined])
  runGit(main, 'merge', '--quiet', 'task')
  writeFiles(home, { '.config/git/config': '[diff]\n\talgorithm = patience\n' })
  expect(await seen()).toEqual([done, done, 'here', 'patience'])
  runGit(task, 'checkout', '--quiet', '--detach', start)
  runGit(main, 'config', 'remote.origin.url', 'gone')
  expect(await seen()).toEqual([start, start, 'gone', 'patience'])
})
