import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchRepo } from '../../../test/support/scratch.ts'
import { History } from './history.ts'

test('answers like git from commits that were read together', async () => {
  const repo = scratchRepo({})
  const commit = (...parents: string[]) => {
    const options = parents.flatMap((parent) => ['-p', parent])
    return runGit(repo, 'commit-tree', 'HEAD^{tree}', '-m', `After ${parents.length}`, ...options).trim()
  }
  const first = commit()
  const fork = commit(first)
  // Started before the other branches, but merged later.
  const side = commit(first)
  const pushed = commit(commit(fork), side)
  const main = commit(pushed)
  const parent = commit(fork)
  const updated = commit(parent, pushed)
  const [heads, mains] = [
    [commit(parent), commit(updated), parent, fork],
    [main, pushed],
  ]
  const unlisted = commit(fork)

  const answersOf = (history: History, to: readonly string[]) =>
    Promise.all(
      heads.flatMap((head) =>
        to.map(async (other) => {
          const commits = await history.between(other, head)
          const counts = [await history.count(other, head), await history.count(head, other)]
          return [await history.mergeBase(head, other), ...counts, new Set(commits.map(({ id }) => id))]
        }),
      ),
    )
  // Answers are cached by folder.
  const read = new History(join(repo, '.git'), heads, mains)
  expect(await answersOf(read, [unlisted])).toEqual(await answersOf(new History(repo), [unlisted]))
  const expected = await answersOf(new History(repo), [...heads, ...mains])
  renameSync(join(repo, '.git/objects'), join(repo, '.git/gone'))
  expect(await answersOf(read, [...heads, ...mains])).toEqual(expected)
})
