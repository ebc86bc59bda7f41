import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { commitOf } from '../../git/history/refs.ts'
import { variantCounts } from './variant-counts.ts'

scratchHome()

const concern = (id: string, ...eres: string[]) => ({
  id,
  label: id,
  variants: eres.map((ere) => ({ id: ere, label: ere, kw: [], ere })),
})

test('counts the lines of a commit, regardless of the worktree', () => {
  const repo = scratchRepo({
    'same.ts': 'send()\n\tsend(1); send(2)\nsender()\n',
    'größe.ts': 'send()\n',
    'edited.ts': 'send()\nread()\n',
    'gone.py': 'send()\r\n',
    'moved.ts': 'send()\nsend()\nsend()\n',
    'data.ts': 'send()\0\n',
    'notes.md': 'send()\n',
    'page.html': '<script>\n  send()\n</script>\n',
  })
  writeFiles(repo, { 'edited.ts': 'send()\nsend()\nsend()\nsend()\n', 'new.ts': 'send()\n' })
  rmSync(join(repo, 'gone.py'))
  runGit(repo, 'mv', 'moved.ts', 'there.ts')
  // A backreference must still refer to its own group when patterns are combined.
  const concerns = [
    concern('calls', '\\bsend\\(', '^\\s*read\\(\\)\\s*$'),
    concern('twice', '(send)\\(1\\); \\1', 'no'),
  ]
  const countsOf = variantCounts(repo, commitOf(repo, 'HEAD'), concerns)
  expect(countsOf(concerns[0]!)).toEqual([
    {
      total: 8,
      files: [
        { path: 'moved.ts', count: 3 },
        { path: 'same.ts', count: 2 },
        { path: 'edited.ts', count: 1 },
        { path: 'gone.py', count: 1 },
        { path: 'größe.ts', count: 1 },
      ],
    },
    { total: 1, files: [{ path: 'edited.ts', count: 1 }] },
  ])
  expect(countsOf(concerns[1]!).map(({ total }) => total)).toEqual([1, 0])
  const scripts = { ...concern('scripts', '\\bsend\\('), language: 'typescript' as const }
  expect(variantCounts(repo, commitOf(repo, 'HEAD'), [scripts])(scripts)[0]?.files.at(-1)?.path).toBe('page.html')
})
