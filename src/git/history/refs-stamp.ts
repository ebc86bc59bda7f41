import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isSettled } from '../../base/files/file-state.ts'
import { gitFolder, sharedFolder } from '../worktree/git-folder.ts'

interface Folder {
  time: bigint
  /** Paths of the subfolders. */
  inner: string[]
}

const folders = new Map<string, Folder>()

/**
 * Returns a string that changes whenever a branch or a worktree's HEAD may have moved. Instead of running git, it uses
 * the times of folders, which change because git renames files into place.
 */
export const refsStamp = (worktree: string): string => timesOf(worktree).join(' ')

/** Returns undefined shortly after a change, when another one could go unnoticed. */
export function settledStamp(worktree: string): string | undefined {
  const times = timesOf(worktree)
  return times.length > 0 && times.every((time) => isSettled(time)) ? times.join(' ') : undefined
}

/** Caches results by worktree, until a branch or a worktree's HEAD may have moved. */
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

/** Returns the times of a folder and its subfolders, down to `levels`. */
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
