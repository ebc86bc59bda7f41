import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { reallyContains } from '../base/paths.ts'
import { parseLine } from './listing.ts'
import { git } from './run-git.ts'

const NAME = '.quillmap'

const ignored = new Set<string>()

/** Whether a file of a worktree, by its path in there, is one that we keep: no part of anybody's change. */
export const isKeptByUs = (path: string): boolean => path.startsWith(`${NAME}/`)

/**
 * The folder in a worktree that holds what we keep there, or the folder `name` in it. Makes it, and has git ignore it.
 * Throws when it is a link that leads out of the worktree: a branch can bring one along, and we would write behind it.
 */
export function dir(worktree: string, name?: string): string {
  const folder = join(worktree, NAME)
  if (!existsSync(folder)) ignored.delete(worktree)
  make(worktree, folder)
  if (!ignored.has(worktree)) ignoreIn(worktree)
  ignored.add(worktree)
  return name === undefined ? folder : make(worktree, join(folder, name))
}

function make(worktree: string, folder: string): string {
  mkdirSync(folder, { recursive: true })
  if (reallyContains(worktree, folder)) return folder
  throw new Error(`${folder} is a link that leads out of the worktree. Remove the link, and try again.`)
}

/** In the repository's own list of exceptions, which is no part of anybody's change. */
function ignoreIn(worktree: string): void {
  try {
    const file = resolve(worktree, parseLine(git(worktree, ['rev-parse', '--git-path', 'info/exclude'])))
    const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
    if (text.includes(`${NAME}/`)) return
    mkdirSync(dirname(file), { recursive: true })
    appendFileSync(file, `${text === '' || text.endsWith('\n') ? '' : '\n'}${NAME}/\n`)
  } catch {
    // Comments are worth more than a tidy `git status`.
  }
}
