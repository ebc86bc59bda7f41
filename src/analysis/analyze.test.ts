import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AnalysisProgress } from '../../common/records/analysis.ts'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { analyze } from './analyze.ts'

scratchHome()

test('a clean worktree has a record of nothing, asked for from any folder', () => {
  const repo = scratchRepo({ 'src/a.ts': 'export const a = 1\n' })
  const { summary, storyline, generatedAt, ...record } = analyze(join(repo, 'src'))
  expect(new Set(Object.values(summary))).toEqual(new Set([0]))
  expect(storyline).toEqual({ entries: [], tiers: {} })
  expect(new Date(generatedAt).toISOString()).toBe(generatedAt)
  expect(record).toMatchObject({ repoPath: repo, base: 'HEAD', nodes: [], edges: [], ops: [], entries: [], files: [] })
})

test('places the changed files, and leaves out what nobody reads', () => {
  const repo = scratchRepo({ 'src/old.ts': 'export const a = 1\nexport const b = 2\n', 'README.md': 'Shop\n' })
  runGit(repo, 'mv', 'src/old.ts', 'src/new.ts')
  writeFiles(repo, {
    'README.md': 'Depot\n',
    'src/new.test.ts': 'test()\n',
    'dist/out.js': 'x\n',
    'logo.bin': 'a\0b',
  })
  const steps: AnalysisProgress[] = []
  const { files, nodes, summary } = analyze(repo, { atlas: null, onProgress: (progress) => steps.push(progress) })
  expect(files.map(({ path, oldPath, status, layer }) => [path, oldPath, status, layer])).toEqual([
    ['README.md', undefined, 'modified', 'docs'],
    ['src/new.ts', 'src/old.ts', 'renamed', 'other'],
    ['src/new.test.ts', undefined, 'added', 'test'],
  ])
  expect(nodes.filter(({ id }) => id !== 'file:src/new.ts')).toEqual([])
  expect(summary).toMatchObject({ filesChanged: 3, tests: 1, linesAdded: 2, linesRemoved: 1 })
  expect(steps.slice(0, 3)).toEqual([1, 2, 3].map((done) => ({ step: 0, done, total: 3 })))
})
