import { expect, test } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { commitAll, idOf, runGit, scratchRepo } from '../../../test/support/scratch.ts'
import { contextFor, contextLines } from './change-context.ts'

test('collects what the commits and the pull request say about a change', async () => {
  const gh = playProgram('gh', `console.log('{"body":"Closes 2."}')`)
  const repo = scratchRepo({ 'a.txt': 'a' })
  const base = idOf(repo)
  const commit = (message: string, files: Record<string, string>) => {
    commitAll(repo, files, message)
    return runGit(repo, 'rev-parse', '--short', 'HEAD').trim()
  }
  const [one, empty, two] = [
    commit('One\n\nIts body\n\nCo-authored-by: Ada <ada@example.com>', { 'a.txt': 'b', 'ä b/\n.txt': '' }),
    commit('Nothing', {}),
    commit('Two', { 'a.txt': 'c' }),
  ]

  const context = await contextFor(repo, base, [], { number: 7, title: 'Pages' })
  expect(context).toEqual({
    commits: `- ${two} Two\n\n- ${empty} Nothing\n\n- ${one} One\nIts body`,
    prBody: 'Pages\n\nCloses 2.',
    chat: '',
    touched: new Map([
      [two, ['a.txt']],
      [empty, []],
      [one, ['a.txt', 'ä b/\n.txt']],
    ]),
  })
  expect(gh()[0]?.args).toEqual(['pr', 'view', '7', '--json', 'body'])
  expect(contextLines({ ...context, commits: '- a' })).toEqual([
    '\n## PR description\nPages\n\nCloses 2.',
    '\n## Commits\n- a',
    '',
  ])
  // Secrets are hidden before the text is cut, since half a key wouldn't be recognized.
  commit(`${'x '.repeat(2980)}ghp_${'a1B2'.repeat(9)}`, {})
  expect((await contextFor(repo, base, [])).commits).toMatch(/x \[hidden secret\]/)
  expect(await contextFor(repo, 'HEAD', [])).toEqual({ commits: '', prBody: '', chat: '', touched: new Map() })
})
