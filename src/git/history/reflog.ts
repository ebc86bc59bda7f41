import { gitWithTimeout } from '../run/run-git.ts'
import { branchRef } from './refs.ts'

/** Where a branch was created, and the name that it was created from, as the user typed it. */
export interface Creation {
  commit: string
  source: string
}

/** Returns null if the reflog entry has expired. */
export async function readCreation(repo: string, branch: string): Promise<Creation | null> {
  return parseCreation(
    await gitWithTimeout(repo, ['reflog', 'show', '--format=%H %gs', branchRef(branch)], { allowNo: true }),
  )
}

/** Parses a reflog, latest entry first. Only the last line can describe the creation. */
export function parseCreation(text: string): Creation | null {
  const [, commit, source] = /^([0-9a-f]+) branch: Created from (.*)$/.exec(text.trim().split('\n').at(-1)!) ?? []
  return commit && source !== undefined ? { commit, source } : null
}
