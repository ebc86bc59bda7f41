import { expect, test } from 'vitest'
import { runGit, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { readNumstat } from './numstat.ts'

test('returns counts by the current path, whatever characters it contains', async () => {
  const repo = scratchRepo({ 'old name.txt': 'some text\n'.repeat(9), 'ü\n"x"\t.txt': 'a\n', 'b.bin': 'a\0' })
  runGit(repo, 'mv', 'old name.txt', 'new => name.txt')
  writeFiles(repo, { 'ü\n"x"\t.txt': 'a\nb\n', 'b.bin': 'b\0', 'untracked.txt': '' })
  expect([...(await readNumstat(repo, 'HEAD'))]).toEqual([
    ['b.bin', '-\t-\tb.bin'],
    ['new => name.txt', '0\t0\tnew => name.txt'],
    ['ü\n"x"\t.txt', '1\t0\tü\n"x"\t.txt'],
  ])
})
