import { join } from 'node:path'
import { statsOf } from '../../base/files/file-state.ts'
import { parseLine } from '../run/listing.ts'
import { git } from '../run/run-git.ts'

// Asked on every step of every agent, and each start of git blocks the engine for as long as it takes.
const ANSWER_MS = 30_000

/** By top folder, the `.git` that lies in it. */
const tops = new Map<string, string>()

/** The top folder of the worktree that holds `dir`; throws git's failure outside of one. Either answer holds for 30 s. */
export function repoRoot(dir: string): string {
  // The top folder itself stays one for as long as its `.git` is the same.
  const own = identityOf(join(dir, '.git'))
  if (own && tops.get(dir) === own) return dir
  const root = rootOf(dir)
  if (own && root === dir) tops.set(dir, own)
  return root
}

const rootOf = briefly((dir) => parseLine(git(dir, ['rev-parse', '--show-toplevel'])))

function identityOf(file: string): string | undefined {
  const stats = statsOf(file)
  return stats && `${stats.ino} ${stats.birthtimeNs}`
}

/** The worktree that a submodule, by its top folder, lies in; null when it is none. */
export const superproject = (root: string): string | null => superprojectOf(root) || null

const superprojectOf = briefly((root) =>
  parseLine(git(root, ['rev-parse', '--show-superproject-working-tree'], { allowFail: true })),
)

/** Keeps what `ask` answers for a folder, or its failure, for 30 s. */
function briefly(ask: (folder: string) => string): (folder: string) => string {
  const answers = new Map<string, { at: number; text: string } | { at: number; error: unknown }>()
  return (folder) => {
    let answer = answers.get(folder)
    if (!answer || performance.now() - answer.at >= ANSWER_MS) {
      try {
        answer = { text: ask(folder), at: performance.now() }
      } catch (error) {
        answer = { error, at: performance.now() }
      }
      answers.set(folder, answer)
    }
    if ('error' in answer) throw answer.error
    return answer.text
  }
}
