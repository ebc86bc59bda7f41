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

/** The name people know an agent by; a name we don't know stays as it is. */
export function prettyAgent(name: string): string {
  return labelIn(name) ?? name
}

/** Who probably works in a worktree: agents give their worktrees away by hidden folders and by names they begin with. */
export function guessAgent(worktree: string, branch = ''): string | null {
  // The slash behind a folder isn't taken along: it is also the one before the next.
  const hidden = worktree.match(/\/\.[\w-]+(?=\/)/g) ?? []
  return labelIn([...hidden, branch, basename(worktree)].join(' ')) ?? null
}

function labelIn(text: string): string | undefined {
  const lower = text.toLowerCase()
  return AGENTS.find(([pattern]) => pattern.test(lower))?.[1]
}
