import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { READER_GLOBS } from '../../../src/analysis/text/source-files.ts'
import { gitSync } from '../../../src/git/run/run-git.ts'
import { type BenchInput, worktreeWith } from '../input/input.ts'
import { runScript } from '../input/own-process.ts'
import type { Row } from '../input/row.ts'
import { goRepo } from './go.ts'

let peak = 0

async function step(...args: ['scan' | 'first' | 'next' | 'worktree', ...repos: string[]]): Promise<number> {
  const { took, memory } = await runScript<{ took: number; memory: number }>('scripts/analysis-steps.ts', ...args)
  peak = Math.max(peak, memory)
  return took
}

/** Returns the peak memory of all scans and analyses so far, in megabytes. */
export const analysisMemory = (): number => Math.round(peak)

const beside = {
  against: 'one `git grep` over all its code',
  unavoidable: async ({ large }: BenchInput) =>
    gitSync(large, ['grep', '-e', 'nowhere', '--', ...READER_GLOBS], { onFailure: 'output' }),
}

export const firstScan: Row = {
  name: 'the first scan of 20,000 files',
  measure: ({ large }) => step('scan', large),
  ...beside,
}

export const firstAnalysis: Row = {
  name: 'the first analysis of 500 changed files among them',
  measure: ({ large }) => step('first', large),
  ...beside,
}

export const nextAnalysis: Row = {
  name: 'the next one, after one more edit',
  measure: ({ large }) => step('next', large),
  ...beside,
}

export const scanOfBundle: Row = {
  name: 'a scan with a file of one line of 1 MB',
  measure: (input) => step('scan', withBundle(input)),
  against: 'a scan without it',
  unavoidable: ({ large }) => step('scan', large),
}

export const secondWorktree: Row = {
  name: 'the first analysis of a second worktree, of 10,000 Go files',
  measure: async (input) => step('worktree', ...goWorktrees(input)),
  against: 'that of the first',
  unavoidable: async (input) => step('first', goWorktrees(input)[0]),
}

function withBundle({ folder, large }: BenchInput): string {
  const worktree = join(folder, 'with-bundle')
  const line = 'function a(b){return fetch("/c",{d:b.e(f)})};'.repeat(23_000)
  if (!existsSync(worktree)) worktreeWith(large, worktree, 'bundle.js', line)
  return worktree
}

/** Returns two worktrees of one repository, each with a change. */
function goWorktrees(input: BenchInput): [string, string] {
  const repo = goRepo(input)
  const other = join(input.folder, 'go-task')
  const more = 'internal/part0/more.go'
  const text = 'package part\n\nfunc Another() {}\n'
  if (!existsSync(other)) worktreeWith(repo, other, more, text)
  writeFileSync(join(repo, more), text)
  return [repo, other]
}
