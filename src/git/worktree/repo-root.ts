import { join } from 'node:path'
import { statsOf } from '../../base/files/file-state.ts'
import { parseLine } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'

// Asked on every step of every agent, and each start of git blocks the engine for as long as it takes.
const ANSWER_MS = 30_000

/** The top folder of the worktree that holds `dir`; throws git's failure outside of one. */
export const repoRoot: (dir: string) => string = remembered((dir) =>
  parseLine(gitSync(dir, ['rev-parse', '--show-toplevel'])),
)

/** The worktree that a submodule, by its top folder, lies in; null when it is none. */
export const superproject = (root: string): string | null => superprojectOf(root) || null

const superprojectOf = remembered((root) =>
  parseLine(gitSync(root, ['rev-parse', '--show-superproject-working-tree'], { allowFail: true })),
)

interface Answer {
  text: string
  at: number
  /** The `.git` that lay in the folder then. */
  git: string
}

/**
 * Keeps what `ask` answers for a folder for 30 s, unless another worktree was made there. What fails is asked again: the folder
 * may belong to one by then.
 */
function remembered(ask: (folder: string) => string): (folder: string) => string {
  const answers = new Map<string, Answer>()
  return (folder) => {
    const git = identityOf(folder)
    const known = answers.get(folder)
    // A top folder stays one for as long as its `.git` is the same.
    const isTop = git !== '' && known?.text === folder
    if (known && known.git === git && (isTop || performance.now() - known.at < ANSWER_MS)) return known.text
    const text = ask(folder)
    answers.set(folder, { text, at: performance.now(), git })
    return text
  }
}

/** Stands for the `.git` in a folder, which another worktree in its place has anew; '' when there is none. */
export function identityOf(folder: string): string {
  const stats = statsOf(join(folder, '.git'))
  return stats ? `${stats.ino} ${stats.birthtimeNs}` : ''
}
