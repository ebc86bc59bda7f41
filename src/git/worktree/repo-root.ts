import { join } from 'node:path'
import { statsOf } from '../../base/files/file-state.ts'
import { parseLine } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

// Every step of every agent needs these answers, and running git blocks the engine.
const ANSWER_MS = 30_000

/** Throws git's error outside a worktree. */
export const repoRoot: (dir: string) => string = remembered((dir) =>
  parseLine(gitSync(dir, ['rev-parse', '--show-toplevel'])),
)

/** Returns the worktree around a submodule; null if `root` isn't one. */
export const superproject = (root: string): string | null => superprojectOf(root) || null

const superprojectOf = remembered((root) =>
  parseLine(gitSync(root, ['rev-parse', '--show-superproject-working-tree'], { onFailure: 'output' })),
)

interface Answer {
  text: string
  at: number
  /** Result of `identityOf` at that time. */
  git: string
}

/**
 * Caches results by folder, for 30 s or until another worktree is created there. Errors aren't cached, because the
 * folder may soon belong to a worktree.
 */
function remembered(ask: (folder: string) => string): (folder: string) => string {
  const answers = new Map<string, Answer>()
  return (folder) => {
    const git = identityOf(folder)
    const known = answers.get(folder)
    // A top folder remains one as long as it has the same `.git`.
    const isTop = git !== '' && known?.text === folder
    if (known && known.git === git && (isTop || performance.now() - known.at < ANSWER_MS)) return known.text
    const text = ask(folder)
    answers.set(folder, { text, at: performance.now(), git })
    return text
  }
}

/** Returns a string that is different for a new worktree in the same place; '' without a `.git`. */
export function identityOf(folder: string): string {
  const stats = statsOf(join(folder, '.git'))
  return stats ? `${stats.ino} ${stats.birthtimeNs}` : ''
}
