import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { reallyContains } from '../../base/files/paths.ts'
import { parseLine } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { foreignEntry, trackedIn } from './own-files.ts'

const NAME = '.quillmap'

/** Patterns that `ignoreInGit` has handled, after their folder. */
const ignored = new Set<string>()

const OWN_FILES = /^\.quillmap\/(?:(?:comments|notes|atlas)\.json|REVIEW\.md)$/

/**
 * Whether a file is Quillo's own. `path` is relative to the worktree. A branch could hide code in our folder, so only
 * the names that we use count for tracked files.
 */
export const isOurFile = (path: string, isTracked: boolean): boolean =>
  isTracked ? OWN_FILES.test(path) : path.startsWith(`${NAME}/`)

/** Whether a file or folder is in `.quillmap`, and the branch has no work of its own there. */
export function isOnlyOurs(worktree: string, path: string): boolean {
  const place = `${path.replaceAll('\\', '/')}/`
  if (!place.startsWith(`${NAME}/`)) return false
  const isAt = (file: string) => `${file}/`.startsWith(place) || place.startsWith(`${file}/`)
  return !trackedIn(worktree).some((file) => !isOurFile(file, true) && isAt(file))
}

/**
 * Creates the folder, and makes git ignore it. Throws if it is a link or a submodule: a branch could use one to make us
 * write elsewhere.
 */
export function ownFolder(worktree: string, name?: string): string {
  const folder = join(worktree, NAME)
  const foreign = foreignEntry(folder)
  if (foreign)
    throw new Error(`${folder} is ${foreign}, so it could hold anybody's comments. Remove it, and try again.`)
  if (!existsSync(folder)) ignored.delete(join(worktree, `${NAME}/`))
  make(worktree, folder)
  ignoreInGit(worktree, `${NAME}/`)
  return name === undefined ? folder : make(worktree, join(folder, name))
}

function make(worktree: string, folder: string): string {
  mkdirSync(folder, { recursive: true })
  if (reallyContains(worktree, folder)) return folder
  throw new Error(`${folder} is a link that leads out of the worktree. Remove the link, and try again.`)
}

/**
 * Makes git ignore what we write into a worktree. `folder` is any folder in it. Uses the repository's exclude file, which
 * isn't part of any change.
 */
export function ignoreInGit(folder: string, pattern: string): void {
  const key = join(folder, pattern)
  if (ignored.has(key)) return
  ignored.add(key)
  try {
    const file = resolve(folder, parseLine(gitSync(folder, ['rev-parse', '--git-path', 'info/exclude'])))
    const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
    if (text.split(/\r?\n/).includes(pattern)) return
    mkdirSync(dirname(file), { recursive: true })
    appendFileSync(file, `${text === '' || text.endsWith('\n') ? '' : '\n'}${pattern}\n`)
  } catch {
    // Not essential: our files only show up in `git status`.
  }
}
