import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { countEachAtBase } from './committed-lines.ts'
import { countAtBase } from './grep.ts'

test('counts what a commit holds, whatever became of its files in the worktree', () => {
  const repo = scratchRepo({
    'same.ts': 'send()\n\tsend(1)\nsender()\n',
    'größe.ts': 'send()\n',
    'edited.ts': 'send()\nread()\n',
    'gone.ts': 'send()\r\n',
    'moved.ts': 'send()\nsend()\nsend()\n',
    'data.ts': 'send()\0\n',
    'notes.md': 'send()\n',
  })
  writeFiles(repo, { 'edited.ts': 'send()\nsend()\nsend()\nsend()\n', 'new.ts': 'send()\n' })
  rmSync(join(repo, 'gone.ts'))
  runGit(repo, 'mv', 'moved.ts', 'there.ts')
  const patterns = [/\bsend\(/, /^\s*read\(\)\s*$/, /nowhere/]
  const counts = countEachAtBase(repo, 'HEAD', patterns, ['*.ts'])
  expect(counts.map(({ total }) => total)).toEqual([8, 1, 0])
  expect(counts).toEqual(patterns.map(({ source }) => countAtBase(repo, 'HEAD', source, ['*.ts'])))
  expect(countEachAtBase(repo, 'no-such-branch', patterns, ['*.ts'])[0]).toEqual({ total: 0, files: [] })
})
