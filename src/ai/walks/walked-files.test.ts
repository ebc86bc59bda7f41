import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../../analysis/analyze.ts'
import { walkedFiles } from './walked-files.ts'

test('leaves out build output, even if it was deleted, but not code in a folder called build', async () => {
  const worktree = scratchRepo({
    'dist/a.js': 'a()\n',
    'dist/b.js': 'b()\n',
    'src/a.ts': 'a()\n',
    'src/build/b.ts': 'b()\n',
  })
  for (const path of ['dist/a.js', 'src/a.ts']) rmSync(join(worktree, path))
  writeFiles(worktree, { 'dist/b.js': 'c()\n', 'src/build/b.ts': 'c()\n' })
  const { order } = await walkedFiles({ worktree, analysis: analyze(worktree, { atlas: null }) })
  expect(order).toEqual(['src/a.ts', 'src/build/b.ts'])
})
