import { gitWithTimeout } from '../run/run-git.ts'
import { branchRef } from './refs.ts'

/** Where a branch began: the commit, and what it was created from, as it was typed then. */
export interface Creation {
  commit: string
  source: string
}

/** What git noted when a local branch was created; null once that note is gone. */
export async function readCreation(repo: string, branch: string): Promise<Creation | null> {
  return parseCreation(
    await gitWithTimeout(repo, ['reflog', 'show', '--format=%H %gs', branchRef(branch)], { allowNo: true }),
  )
}

/** Reads a branch's log, the latest entry first; only its oldest one can tell of the creation. */
export function parseCreation(text: string): Creation | null {
  const [, commit, source] = /^([0-9a-f]+) branch: Created from (.*)$/.exec(text.trim().split('\n').at(-1)!) ?? []
  return commit && source !== undefined ? { commit, source } : null
}
