import { expect, test } from 'vitest'
import { guessAgent, prettyAgent } from './agent-labels.ts'

test.each([
  ['/home/ann/.codex/worktrees/1a2b/app', 'main', 'Codex'],
  ['/code/app/.worktrees/.claude/fix', undefined, 'Claude Code'],
  ['/code/fix', 'Cursor/fix', 'Cursor'],
  ['/code/app-amp', 'fix', 'Amp'],
  // "amp" inside a word doesn't count, and neither does a visible folder called "codex".
  ['/code/example', 'fix', null],
  ['/code/codex/app', 'fix', null],
])('%s on %s was created by %s', (worktree, branch, agent) => {
  expect(guessAgent(worktree, branch)).toBe(agent)
})

test('returns the display name of a known agent, and any other name unchanged', () => {
  expect(['cursor-agent', 'CODEX', 'My Bot'].map(prettyAgent)).toEqual(['Cursor', 'Codex', 'My Bot'])
})
