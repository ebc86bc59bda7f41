import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { runGit, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import type { Ignored } from '../../git/changes/status.ts'
import { watchTree } from './folder-tree.ts'

/** Watches a tree. Once the watch is ready, the returned set collects all reported paths. */
async function watched(repo: string, ignored?: Ignored): Promise<Set<string | null>> {
  const told = new Set<string | null>()
  const watch = watchTree(
    repo,
    (path) => told.add(path),
    () => told.add('failed'),
    ignored,
  )
  onTestFinished(() => watch.close())
  await expect.poll(() => [watch.isReady, ...told]).toEqual([true, ''])
  told.clear()
  return told
}

test.runIf(process.platform === 'linux')(
  'reports edits in folders that were created or moved with all their content',
  async () => {
    const repo = scratchRepo({ 'src/a.txt': 'a' })
    const told = await watched(repo)
    const hears = async (path: string) => {
      told.clear()
      writeFiles(repo, { [path]: 'edited' })
      await expect.poll(() => [...told]).toContain(path)
    }
    await hears('src/a.txt')
    writeFiles(repo, { 'new/in/here/b.txt': 'b' })
    await expect.poll(() => [...told]).toContain('')
    await hears('new/in/here/b.txt')
    told.clear()
    renameSync(join(repo, 'new'), join(repo, 'src/moved'))
    await expect.poll(() => [...told]).toContain('')
    await hears('src/moved/in/here/b.txt')
  },
)

test.runIf(process.platform === 'linux')(
  "reports edits of the branch's files in .quillmap, but not of ours",
  async () => {
    const repo = scratchRepo({ '.quillmap/run.js': 'a', '.quillmap/REVIEW.md': 'a' })
    const told = await watched(repo)
    writeFiles(repo, { '.quillmap/comments.json': '[]', '.quillmap/REVIEW.md': 'b', '.quillmap/assets/a.png': 'a' })
    writeFiles(repo, { '.quillmap/run.js': 'b' })
    await expect.poll(() => told.size).toBeGreaterThan(0)
    expect([...told]).toEqual(['.quillmap/run.js'])
  },
)

test.runIf(process.platform === 'linux')('ignores edits in other worktrees and in files that git ignores', async () => {
  const repo = scratchRepo({ '.gitignore': 'dist\n*.log\n', 'src/a.txt': 'a' })
  runGit(repo, 'worktree', 'add', '--quiet', join(repo, '.wt/task'))
  writeFiles(repo, { 'dist/old.js': '', 'run.log': '' })
  const told = await watched(repo)
  writeFiles(repo, { 'dist/old.js': 'x', 'run.log': 'x', 'node_modules/a/b.js': 'x', '.wt/task/src/a.txt': 'x' })
  writeFiles(repo, { 'src/a.txt': 'x' })
  await expect.poll(() => told.size).toBeGreaterThan(0)
  expect([...told]).toEqual(['src/a.txt'])

  writeFiles(repo, { '.gitignore': '' })
  await expect.poll(() => [...told]).toContain('')
  writeFiles(repo, { 'dist/old.js': 'y' })
  await expect.poll(() => [...told]).toContain('dist/old.js')
})

test.runIf(process.platform === 'linux')(
  'follows ignore rules that change repeatedly, or in the git folder',
  async () => {
    const repo = scratchRepo({ '.gitignore': 'dist\n', 'dist/a.js': 'a' })
    writeFiles(repo, { '.git/info/exclude': 'out\n', 'out/a.js': '' })
    const told = await watched(repo)
    // Edits before the folder is watched again are reported as ''.
    const hears = (path: string) =>
      expect
        .poll(() => {
          writeFiles(repo, { [path]: 'edited' })
          return [...told]
        })
        .toContain(path)
    writeFiles(repo, { '.git/info/exclude': '' })
    await hears('out/a.js')

    // Each change but the last one is followed by another while git reads the rules.
    for (let left = 8; left >= 0; left--) {
      writeFiles(repo, { '.gitignore': 'dist\n'.repeat(left) })
      await delay(4)
    }
    await hears('dist/a.js')
  },
)

test.runIf(process.platform === 'linux')('reads the ignored files again only if they may have changed', async () => {
  const repo = scratchRepo({ '.gitignore': '', 'dist/a.js': '', 'src/a.txt': '' })
  const reported = async (changed: string) => {
    const told = await watched(repo, { paths: new Set(['dist']), isChanged: (path) => path === join(repo, changed) })
    writeFiles(repo, { 'dist/a.js': 'x' })
    writeFiles(repo, { 'src/a.txt': 'x' })
    await expect.poll(() => [...told]).toContain('src/a.txt')
    return told.has('dist/a.js')
  }
  for (const changed of ['src', '.gitignore', '.git/info/exclude']) expect(await reported(changed), changed).toBe(true)
  expect(await reported('src/a.txt')).toBe(false)
})
