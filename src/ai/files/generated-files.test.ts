import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { generatedFiles } from './generated-files.ts'
import { headOf, readText } from './worktree-text.ts'

test('finds files that the repository marks as generated', async () => {
  const literal = (lines: number) => `export const schema = {\n${'a: 1,\n'.repeat(lines)}}`
  const files = {
    '.gitattributes': '*.pb.go linguist-generated\n*.snap.ts linguist-generated=true\nown.pb.go -linguist-generated\n',
    'README.md': 'This file is not about it.',
    'a ü.pb.go': '',
    'own.pb.go': '',
    'b.snap.ts': '',
    'api/package.json': '{}',
    'api/README.md': 'Note: `client.ts` is auto-generated.',
    'api/src/client.ts': '',
    'api/src/my-client.ts': '',
    'all/package.json': '{}',
    'all/README.md': 'This file is generated.',
    'all/any.css': '',
    'long.ts': literal(1200),
    'short.ts': literal(900),
  }
  const repo = scratchRepo(files)
  const change = (...paths: string[]) => ({ base: 'HEAD', files: paths.map((path) => ({ path }) as AnalysisFile) })
  const found = await generatedFiles(repo, Object.keys(files), change())
  expect([...found].sort()).toEqual(
    [
      'a ü.pb.go',
      'all/README.md',
      'all/any.css',
      'all/package.json',
      'api/src/client.ts',
      'b.snap.ts',
      'long.ts',
    ].sort(),
  )
  expect(await generatedFiles('', ['a.pb.go'], change())).toEqual(new Set())

  // Marks that the change itself adds don't count.
  writeFiles(repo, {
    '.gitattributes': '* linguist-generated\n',
    'api/src/.gitattributes': '* linguist-generated\n',
    'api/README.md': '`my-client.ts` is generated.',
  })
  const own = change('.gitattributes', 'api/src/.gitattributes', 'api/README.md')
  const paths = ['a ü.pb.go', 'api/src/client.ts', 'api/src/my-client.ts', 'short.ts']
  expect([...(await generatedFiles(repo, paths, own))]).toEqual(['a ü.pb.go', 'api/src/client.ts'])
})

test("reads only files inside the worktree, none with secrets, and doesn't cut words", () => {
  const repo = scratchRepo({ '.env': 'A=1', 'a.txt': `${'é'.repeat(399_995)} ${'b'.repeat(100)}`, 'b.txt': 'b' })
  symlinkSync('.env', join(repo, 'settings.txt'))
  symlinkSync('/etc/hosts', join(repo, 'hosts.txt'))
  const paths = ['.env', 'settings.txt', 'hosts.txt', '../b.txt', 'none.txt', 'b.txt']
  expect(paths.map((path) => readText(repo, path) + headOf(repo, path))).toEqual(['', '', '', '', '', 'bb'])
  expect([readText(repo, 'a.txt').length, headOf(repo, 'a.txt').length]).toEqual([399_995, 1000])
  expect(readText('', 'package.json')).toBe('')
})
