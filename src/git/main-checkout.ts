import { basename, dirname, resolve } from 'node:path'
import { parseLine } from './listing.ts'
import { briefly, repoRoot } from './repo-root.ts'
import { git } from './run-git.ts'

/** The repository's main checkout, also from inside a linked worktree; throws git's failure outside a repository. */
export function mainCheckout(folder: string): string {
  const root = repoRoot(folder)
  try {
    return repoRoot(mainCheckoutOf(root, commonDir(root)))
  } catch {
    // Some people keep a bare repository as ".git" in a folder that holds nothing but its worktrees.
    return root
  }
}

const commonDir = briefly((root) => parseLine(git(root, ['rev-parse', '--git-common-dir'], { allowFail: true })))

/** The checkout that a worktree's shared git folder belongs to; the worktree itself when that folder lies in none. */
export function mainCheckoutOf(root: string, commonDir: string): string {
  const shared = resolve(root, commonDir)
  return basename(shared) === '.git' ? dirname(shared) : root
}
