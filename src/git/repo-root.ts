import { parseLine } from './listing.ts'
import { git } from './run-git.ts'

// Asked on every step of every agent, and each start of git blocks the engine for as long as it takes.
const ANSWER_MS = 30_000

const answers = new Map<string, { at: number; root: string } | { at: number; error: unknown }>()

/** The top folder of the worktree that holds `dir`; throws git's failure outside of one. Either answer holds for 30 s. */
export function repoRoot(dir: string): string {
  let answer = answers.get(dir)
  if (!answer || Date.now() - answer.at >= ANSWER_MS) {
    answer = ask(dir)
    answers.set(dir, answer)
  }
  if ('error' in answer) throw answer.error
  return answer.root
}

function ask(dir: string) {
  try {
    return { root: parseLine(git(dir, ['rev-parse', '--show-toplevel'])), at: Date.now() }
  } catch (error) {
    return { error, at: Date.now() }
  }
}
