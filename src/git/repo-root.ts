import { parseLine } from './listing.ts'
import { git } from './run-git.ts'

// Asked on every step of every agent, and each start of git blocks the engine for as long as it takes.
const ANSWER_MS = 30_000

/** The top folder of the worktree that holds `dir`; throws git's failure outside of one. Either answer holds for 30 s. */
export const repoRoot = briefly((dir) => parseLine(git(dir, ['rev-parse', '--show-toplevel'])))

/** The worktree that a submodule, by its top folder, lies in; null when it is none. */
export const superproject = (root: string): string | null => superprojectOf(root) || null

const superprojectOf = briefly((root) =>
  parseLine(git(root, ['rev-parse', '--show-superproject-working-tree'], { allowFail: true })),
)

/** Keeps what `ask` answers for a folder, or its failure, for 30 s. */
export function briefly(ask: (folder: string) => string): (folder: string) => string {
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
