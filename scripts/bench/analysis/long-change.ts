import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readDiff } from '../../../src/git/changes/diff.ts'
import { gitSync } from '../../../src/git/run/run-git.ts'
import { type BenchInput, commitAll } from '../input/input.ts'
import type { Row } from '../input/row.ts'

const FILES = 100
const LINES = 1000

/** Returns a repository in which all 100,000 lines were replaced, which makes a diff of 200,000 lines. */
export function longChange({ folder }: BenchInput): string {
  const repo = join(folder, 'long')
  if (existsSync(repo)) return repo
  mkdirSync(repo)
  const write = (value: string) => {
    for (let n = 0; n < FILES; n++) {
      const lines = Array.from({ length: LINES }, (_, line) => `export const value${n}_${line} = read('${value}')\n`)
      writeFileSync(join(repo, `file-${n}.ts`), lines.join(''))
    }
  }
  write('before')
  commitAll(repo)
  write('after')
  return repo
}

export const diffOfLongChange: Row = {
  name: 'reading a diff of 200,000 changed lines',
  against: '`git diff` alone',
  async measure(input) {
    readDiff(longChange(input), 'HEAD')
  },
  async unavoidable(input) {
    gitSync(longChange(input), ['diff', 'HEAD', '--'])
  },
}
