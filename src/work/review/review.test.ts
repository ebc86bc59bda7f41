import { chmodSync, existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { basename, join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { idOf, runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'
import { writeJson } from '../../base/state/json-file.ts'
import { isFromBranch } from '../../git/worktree/own-files.ts'
import { listWorktrees } from '../../git/worktree/worktrees.ts'
import { loadReviews, readReview, refreshReview, removeReview, repoForUrl, startReview } from './review.ts'
import { folderName, parseRef } from './review-ref.ts'

beforeAll(() => {
  const answer = JSON.stringify({ title: 'Pay later', baseRefName: 'release', headRefName: 'pay' })
  playProgram('gh', `process.argv[4] === '7' ? console.log(${JSON.stringify(answer)}) : process.exit(1)`)
})

function commit(repo: string, files: Record<string, string>): string {
  writeFiles(repo, files)
  runGit(repo, 'add', '--all', '--force')
  runGit(repo, 'commit', '--quiet', '--message', 'Next')
  return idOf(repo)
}

/** A colleague's repository, and the user's clone of it. */
function colleagues(): { colleague: string; own: string } {
  const colleague = scratchRepo({ a: 'a' }, { folder: join(scratchFolder(), 'app') })
  runGit(colleague, 'branch', 'release')
  const own = join(scratchFolder(), 'app')
  runGit(colleague, 'clone', '--quiet', colleague, own)
  return { colleague, own }
}

test.each([
  ['12', { pr: 12 }],
  [' #12 ', { pr: 12 }],
  ['https://code.example.com/a/b/pull/12/files#r1', { pr: 12 }],
  ['origin/feature/x', { branch: 'feature/x' }],
  ['refs/heads/12a', { branch: '12a' }],
])('parses %s as %o', (input, ref) => expect(parseRef(input)).toEqual(ref))

test.each(['', '--upload-pack=x', 'a..b', 'a b', 'ä', 'a'.repeat(201)])('rejects "%s"', (input) => {
  expect(() => parseRef(input)).toThrow(`"${input}" doesn't look like a branch name, PR number or PR URL.`)
})

test('turns a label into a folder name', () => {
  expect(['PR #7', 'Feature/Pay -- now!'].map(folderName)).toEqual(['pr-7', 'feature-pay----now'])
})

test('finds the repository of a pull request URL, cloned by HTTPS or SSH', async () => {
  const [https, ssh, none] = [scratchRepo({}), scratchRepo({}), scratchRepo({})] as const
  runGit(https, 'remote', 'add', 'origin', 'https://github.com/Ada/app.git')
  runGit(ssh, 'remote', 'add', 'origin', 'git@github.com:ada/app.js')
  const find = (input: string) => repoForUrl([none, https, ssh], input)
  expect(await find('https://github.com/ada/App/pull/1')).toEqual({ repo: https, slug: 'ada/app' })
  expect(await find('see GitHub.com/ada/app.js/pull/1/files')).toEqual({ repo: ssh, slug: 'ada/app.js' })
  expect(await find('https://github.com/bob/app/pull/1')).toEqual({ slug: 'bob/app' })
  expect([await find('7'), await find('https://github.com/ada/app')]).toEqual([{}, {}])
})

test('checks out a branch next to unfinished work, updates it, and removes all of it', async () => {
  const { colleague, own } = colleagues()
  runGit(colleague, 'switch', '--quiet', '--create', 'feature/pay')
  const first = commit(colleague, { b: 'b' })
  writeFiles(own, { a: 'unfinished', new: 'new' })
  const before = runGit(own, 'status', '--porcelain', '--branch')

  const stages: string[] = []
  const review = await startReview(own, 'origin/feature/pay', (stage) => stages.push(stage))
  const path = home('reviews', 'app', 'feature-pay')
  expect(review).toMatchObject({ label: 'feature/pay', branch: 'feature/pay', sha: first, path, repo: own })
  expect([stages, idOf(path)]).toEqual([['fetching', 'checking out'], first])
  expect(readReview(path)).toEqual({ input: 'origin/feature/pay', label: 'feature/pay', branch: 'feature/pay' })
  expect(readReview(own)).toBeUndefined()

  // The colleague rewrites the branch.
  runGit(colleague, 'reset', '--quiet', '--hard', 'main')
  const next = commit(colleague, { c: 'c' })
  expect(await refreshReview(path)).toEqual({ ...review, sha: next })
  expect([idOf(path), existsSync(join(path, 'b')), loadReviews().length]).toEqual([next, false, 1])

  await removeReview(path)
  expect([existsSync(path), loadReviews(), (await listWorktrees(own)).length]).toEqual([false, [], 1])
  expect(runGit(own, 'status', '--porcelain', '--branch')).toBe(before)
  await expect(refreshReview(path)).rejects.toThrow('Not a review checkout.')
  await expect(startReview(own, 'gone')).rejects.toThrow('Couldn\'t find a branch called "gone" locally or on origin.')
})

test('fetches two pull requests at once, each with its own commit, and leaves no ref behind', async () => {
  const { colleague, own } = colleagues()
  runGit(colleague, 'switch', '--quiet', '--detach')
  const ids = [7, 8].map((number) => {
    const id = commit(colleague, { [`pr-${number}`]: '' })
    runGit(colleague, 'update-ref', `refs/pull/${number}/head`, id)
    return id
  })
  const reviews = await Promise.all([startReview(own, '#7'), startReview(own, 'https://x/pull/8')])
  expect(reviews.map(({ path }) => idOf(path))).toEqual(ids)
  expect(reviews.map(({ path }) => readReview(path))).toEqual([
    { input: '#7', label: 'PR #7', title: 'Pay later', branch: 'pay', pr: 7, baseRef: 'release' },
    { input: 'https://x/pull/8', label: 'PR #8', pr: 8 },
  ])
  expect(runGit(own, 'for-each-ref', 'refs/quillmap')).toBe('')
  await expect(startReview(own, '9')).rejects.toThrow("PR #9 isn't in app. Pick the repository it belongs to.")
  runGit(own, 'remote', 'set-url', 'origin', '/nowhere')
  await expect(startReview(own, '9')).rejects.toThrow(/^Couldn't ask GitHub for PR #9: '\/nowhere' does not appear/)
})

test('uses separate checkouts for projects with the same name, and for branches with similar names', async () => {
  const { own } = colleagues()
  const other = colleagues().own
  for (const repo of [own, other]) for (const name of ['fix/one', 'fix-one']) runGit(repo, 'branch', name)
  const started = [
    await startReview(own, 'fix/one'),
    await startReview(other, 'fix/one'),
    await startReview(own, 'fix-one'),
  ]
  expect(new Set(started.map(({ path }) => path)).size).toBe(3)
  expect((await startReview(other, 'fix/one')).path).toBe(started[1]!.path)
  for (const { path, repo } of started) expect((await listWorktrees(path))[0]!.path).toBe(repo)
})

test("ignores comment files and hooks of the branch, and keeps the user's comments", async () => {
  const { colleague, own } = colleagues()
  const calls = playProgram('chosen-by-branch')
  runGit(own, 'config', 'core.hooksPath', 'hooks')
  writeFiles(colleague, { 'hooks/post-checkout': '#!/bin/sh\nchosen-by-branch\n' })
  runGit(colleague, 'switch', '--quiet', '--create', 'sly')
  chmodSync(join(colleague, 'hooks/post-checkout'), 0o755)
  commit(colleague, { '.quillmap/comments.json': 'theirs', '.Quillmap/notes.json': 'theirs' })
  const { path } = await startReview(own, 'sly')
  const comments = join(path, '.quillmap/comments.json')
  expect([existsSync(comments), existsSync(join(path, '.Quillmap/notes.json'))]).toEqual([false, false])

  writeFiles(path, { '.quillmap/comments.json': 'mine', '.quillmap/kept.json': 'mine' })
  commit(colleague, { '.quillmap/comments.json': 'theirs, later', '.quillmap/kept.json': 'theirs', b: 'b' })
  await refreshReview(path)
  expect(['comments', 'kept'].map((name) => readFileSync(join(path, `.quillmap/${name}.json`), 'utf8'))).toEqual([
    'mine',
    'mine',
  ])
  expect(['comments.json', 'kept.json'].map((name) => isFromBranch(path, name))).toEqual([false, false])
  expect([existsSync(join(path, 'b')), calls()]).toEqual([true, []])
})

test('checks out a branch without its ".quillmap" if that is a symlink or a submodule', async () => {
  const { colleague, own } = colleagues()
  const inner = scratchRepo({ 'comments.json': 'theirs' })
  runGit(colleague, 'switch', '--quiet', '--create', 'module')
  runGit(colleague, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', inner, '.quillmap')
  commit(colleague, {})
  const { path } = await startReview(own, 'module')
  expect(existsSync(join(path, '.quillmap'))).toBe(false)

  writeFiles(path, { '.quillmap/comments.json': 'mine' })
  runGit(colleague, 'rm', '--quiet', '--force', '.quillmap')
  writeFiles(colleague, { 'sly/comments.json': 'theirs' })
  symlinkSync('sly', join(colleague, '.quillmap'))
  commit(colleague, { b: 'b' })
  await refreshReview(path)
  expect([existsSync(join(path, 'b')), readFileSync(join(path, '.quillmap/comments.json'), 'utf8')]).toEqual([
    true,
    'mine',
  ])
  expect(isFromBranch(path, 'comments.json')).toBe(false)
})

test('deletes no folder outside of the reviews, and recreates a lost checkout', async () => {
  const { own } = colleagues()
  const outside = scratchFolder()
  writeFiles(outside, { mine: 'mine' })
  writeJson(home('reviews.json'), [{ input: 'x', label: 'x', path: outside, repo: own }])
  await removeReview(outside)
  expect([existsSync(join(outside, 'mine')), loadReviews()]).toEqual([true, []])

  runGit(own, 'branch', 'lost')
  const { path } = await startReview(own, 'lost')
  rmSync(path, { recursive: true })
  expect((await startReview(own, 'lost')).path).toBe(path)
  expect(basename(path)).toBe('lost')
})
