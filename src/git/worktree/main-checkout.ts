import { basename, dirname, resolve } from 'node:path'
import { gitFolder, sharedFolder } from './git-folder.ts'
import { repoRoot } from './repo-root.ts'

/** The repository's main checkout, also from inside a linked worktree; throws git's failure outside a repository. */
export function mainCheckout(folder: string): string {
  const root = repoRoot(folder)
  try {
    return repoRoot(mainCheckoutOf(root, sharedFolder(gitFolder(root))))
  } catch {
    // Some people keep a bare repository as ".git" in a folder that holds nothing but its worktrees.
    return root
  }
}

/** The checkout that a worktree's shared git folder belongs to; the worktree itself when that folder lies in none. */
export function mainCheckoutOf(root: string, commonDir: string): string {
  const shared = resolve(root, commonDir)
  return basename(shared) === '.git' ? dirname(shared) : root
}
