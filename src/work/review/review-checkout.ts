import { lstatSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { parseListing } from '../../git/run/listing.ts'
import { gitOrThrow } from '../../git/run/run-git.ts'
import { checkOut } from '../../git/worktree/checkout.ts'
import { hideFromGit } from '../../git/worktree/own-files.ts'
import { addWorktree } from '../../git/worktree/worktrees.ts'

// A branch may track review files of its own in our folder. They would pass for the reviewer's comments, so none of them
// stays in a checkout.

export async function makeCheckout(repo: string, folder: string, commit: string): Promise<void> {
  await addWorktree(repo, folder, commit)
  await removeTracked(folder)
}

/** Checks another commit out in place. The reviewer's comments stay, also where either commit has a file of that name. */
export async function moveCheckout(folder: string, commit: string): Promise<void> {
  const found = await tracked(folder, `--with-tree=${commit}`)
  // One of the commits may have a link or a submodule in the folder's place.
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

/** Tracked files in our folder, however its name is written: some file systems make no difference. */
async function tracked(folder: string, ...options: string[]): Promise<string[]> {
  return parseListing(await gitOrThrow(folder, ['ls-files', '-z', ...options, '--', ':(icase).quillmap']))
}

const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined
