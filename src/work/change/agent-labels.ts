import { basename } from 'node:path'

const AGENTS: readonly (readonly [RegExp, string])[] = [
  [/codex/, 'Codex'],
  [/cursor/, 'Cursor'],
  [/claude/, 'Claude Code'],
  [/copilot/, 'Copilot'],
  [/windsurf|cascade/, 'Windsurf'],
  [/devin/, 'Devin'],
  [/aider/, 'Aider'],
  [/\bamp\b|ampcode/, 'Amp'],
]

/** Returns the display name of a known agent, and any other name unchanged. */
export function prettyAgent(name: string): string {
  return labelIn(name) ?? name
}

/** Guesses which agent created a worktree, from hidden folders in its path and the names of its folder and branch. */
export function guessAgent(worktree: string, branch = ''): string | null {
  // Don't consume the slash after a folder: it is also the one before the next folder.
  const hidden = worktree.match(/\/\.[\w-]+(?=\/)/g) ?? []
  return labelIn([...hidden, branch, basename(worktree)].join(' ')) ?? null
}

function labelIn(text: string): string | undefined {
  const lower = text.toLowerCase()
  return AGENTS.find(([pattern]) => pattern.test(lower))?.[1]
}
