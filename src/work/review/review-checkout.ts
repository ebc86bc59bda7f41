import { lstatSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { parseListing } from '../../git/run/listing.ts'
import { git } from '../../git/run/run-git.ts'
import { checkOut } from '../../git/worktree/checkout.ts'
import { hideFromGit } from '../../git/worktree/own-files.ts'
import { addWorktree } from '../../git/worktree/worktrees.ts'

// A branch may contain files in `.quillmap`, which would look like the user's comments. So they are removed from each
// checkout.

export async function makeCheckout(repo: string, folder: string, commit: string): Promise<void> {
  await addWorktree(repo, folder, commit)
  await removeTracked(folder)
}

/**
 * Checks out another commit in place. The user's comments stay, even if one of the commits has a file with the same
 * name.
 */
export async function moveCheckout(folder: string, commit: string): Promise<void> {
  const found = await tracked(folder, `--with-tree=${commit}`)
  // In one of the commits, `.quillmap` itself may be a symlink or a submodule.
  const whole = found.filter((path) => !path.includes('/'))
  const own = (whole.length > 0 ? whole : found).filter((path) => exists(join(folder, path)))
  for (const path of own) renameSync(join(folder, path), aside(folder, path))
  try {
    await checkOut(folder, commit)
    await removeTracked(folder)
  } finally {
    for (const path of own) renameSync(aside(folder, path), join(folder, path))
  }
  for (const path of own) hideFromGit(folder, path.slice(path.indexOf('/') + 1))
}

const aside = (folder: string, path: string) => join(folder, `${path}.reviewer`)

async function removeTracked(folder: string): Promise<void> {
  for (const path of await tracked(folder)) rmSync(join(folder, path), { recursive: true, force: true })
}

/** Lists tracked files in `.quillmap`. Ignores case, as some file systems do. */
async function tracked(folder: string, ...options: string[]): Promise<string[]> {
  return parseListing(await git(folder, ['ls-files', '-z', ...options, '--', ':(icase).quillmap']))
}

const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined
