import { rmSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { runGit, scratchFolder, scratchRepo } from '../../../test/support/scratch.ts'
import { updateMain } from './main-update.ts'

const short = (repo: string, revision: string) => runGit(repo, 'rev-parse', '--short', revision).trim()

function cloneOf(origin: string): string {
  const clone = scratchFolder()
  runGit(clone, 'clone', '--quiet', origin, '.')
  return clone
}

test('fetches main, even if it was rewritten, and fast-forwards the local branch unless it is checked out', async () => {
  const origin = scratchRepo({ a: 'a' })
  const [onMain, elsewhere, ahead] = [cloneOf(origin), cloneOf(origin), cloneOf(origin)] as const
  runGit(elsewhere, 'switch', '--quiet', '--create', 'task')
  runGit(ahead, 'commit', '--quiet', '--allow-empty', '--message', 'Own')
  runGit(ahead, 'switch', '--quiet', '--create', 'task')
  const [from, own] = [short(origin, 'HEAD'), short(ahead, 'main')]
  runGit(origin, 'commit', '--quiet', '--amend', '--allow-empty', '--message', 'Rewritten')
  const rewritten = short(origin, 'HEAD')

  const update = { branch: 'main', from, to: rewritten }
  const repos = [scratchRepo({ a: 'a' }), onMain, elsewhere, ahead]
  expect(await Promise.all(repos.map(updateMain))).toEqual([
    undefined,
    { ...update, repo: basename(onMain) },
    { ...update, repo: basename(elsewhere) },
    { ...update, repo: basename(ahead), from: own },
  ])
  // A rewritten branch can't be fast-forwarded.
  expect([onMain, elsewhere, ahead].map((repo) => short(repo, 'main'))).toEqual([from, from, own])

  runGit(elsewhere, 'branch', '--quiet', '--force', 'main', 'origin/main')
  runGit(origin, 'commit', '--quiet', '--allow-empty', '--message', 'Next')
  await updateMain(elsewhere)
  expect(short(elsewhere, 'main')).toBe(short(origin, 'HEAD'))

  rmSync(origin, { recursive: true })
  expect(await updateMain(elsewhere)).toMatchObject({ error: "couldn't fetch main from origin" })
})

test('accepts a default branch whose name looks like an option', async () => {
  const origin = scratchRepo({ a: 'a' })
  const calls = playProgram('chosen-by-origin')
  const name = '--upload-pack=chosen-by-origin'
  runGit(origin, 'update-ref', `refs/heads/${name}`, 'HEAD')
  const clone = cloneOf(origin)
  runGit(clone, 'symbolic-ref', 'refs/remotes/origin/HEAD', `refs/remotes/origin/${name}`)
  const from = short(origin, 'HEAD')
  runGit(origin, 'commit', '--quiet', '--allow-empty', '--message', 'Next')
  runGit(origin, 'update-ref', `refs/heads/${name}`, 'HEAD')
  expect(await updateMain(clone)).toEqual({ repo: basename(clone), branch: name, from, to: short(origin, 'HEAD') })
  expect(calls()).toEqual([])
})
