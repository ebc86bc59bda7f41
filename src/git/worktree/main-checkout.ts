import { basename, dirname, resolve } from 'node:path'
import { gitFolder, sharedFolder } from './git-folder.ts'
import { repoRoot } from './repo-root.ts'

/** Accepts any folder in a worktree. Throws git's error outside a repository. */
export function mainCheckout(folder: string): string {
  const root = repoRoot(folder)
  try {
    return repoRoot(mainCheckoutOf(root, sharedFolder(gitFolder(root))))
  } catch {
    // Some users keep a bare repository as `.git` in a folder that contains only worktrees.
    return root
  }
}

/** Returns `root` if no checkout contains the shared git folder. */
export function mainCheckoutOf(root: string, commonDir: string): string {
  const shared = resolve(root, commonDir)
  return basename(shared) === '.git' ? dirname(shared) : root
}
