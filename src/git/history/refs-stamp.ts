import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isSettled } from '../../base/files/file-state.ts'
import { gitFolder, sharedFolder } from '../worktree/git-folder.ts'

interface Folder {
  time: bigint
  /** The folders in it. */
  inner: string[]
}

const folders = new Map<string, Folder>()

/**
 * A text that moves whenever a branch, or what a worktree is on, may have moved; costs no git command. Git puts everything
 * it writes in place by giving a file its name, and that moves the time of the folder.
 */
export const refsStamp = (worktree: string): string => timesOf(worktree).join(' ')

/** The same where it is sure to move with whatever happens from now on; undefined a moment after something did. */
export function settledStamp(worktree: string): string | undefined {
  const times = timesOf(worktree)
  return times.length > 0 && times.every(isSettled) ? times.join(' ') : undefined
}

/** Keeps what `ask` answers for a worktree until a branch, or what a worktree is on, may have moved. */
export function untilMoved(ask: (worktree: string) => string): (worktree: string) => string {
  const answers = new Map<string, { stamp: string; answer: string }>()
  return (worktree) => {
    const stamp = settledStamp(worktree)
    const known = answers.get(worktree)
    if (known && known.stamp === stamp) return known.answer
    const answer = ask(worktree)
    if (stamp) answers.set(worktree, { stamp, answer })
    return answer
  }
}

function timesOf(worktree: string): bigint[] {
  const git = sharedFolder(gitFolder(worktree))
  return [
    ...timesIn(git, 0),
    ...timesIn(join(git, 'worktrees'), 1),
    ...timesIn(join(git, 'reftable'), 0),
    ...timesIn(join(git, 'refs/heads')),
    ...timesIn(join(git, 'refs/remotes/origin')),
  ]
}

/** The times of a folder and of those below it, so many levels deep. */
function timesIn(path: string, levels = Number.POSITIVE_INFINITY): bigint[] {
  const time = statSync(path, { bigint: true, throwIfNoEntry: false })?.mtimeNs
  if (time === undefined) return []
  if (levels === 0) return [time]
  let known = folders.get(path)
  if (known?.time !== time) {
    const entries = readdirSync(path, { withFileTypes: true })
    known = { time, inner: entries.flatMap((entry) => (entry.isDirectory() ? join(path, entry.name) : [])) }
    folders.set(path, known)
  }
  return [time, ...known.inner.flatMap((folder) => timesIn(folder, levels - 1))]
}
