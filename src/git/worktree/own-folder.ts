import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { reallyContains } from '../../base/files/paths.ts'
import { parseLine } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { foreignEntry } from './own-files.ts'

const NAME = '.quillmap'

/** By the worktree and the folder. */
const ignored = new Set<string>()

/** Whether a file of a worktree, by its path in there, is one that we keep: no part of anybody's change. */
export const isKeptByUs = (path: string): boolean => path.startsWith(`${NAME}/`)

const OWN_FILES = /^\.quillmap\/(?:(?:comments|notes|atlas)\.json|REVIEW\.md)$/

/** The same of a file that git tracks: a branch could hide its code among ours. */
export const isOurFile = (path: string): boolean => OWN_FILES.test(path)

/**
 * The folder in a worktree that holds what we keep there, or the folder `name` in it. Makes it, and has git ignore it.
 * Throws when it is a link or a submodule: a branch can bring one along, and we would write behind it.
 */
export function ownFolder(worktree: string, name?: string): string {
  const folder = join(worktree, NAME)
  const foreign = foreignEntry(folder)
  if (foreign)
    throw new Error(`${folder} is ${foreign}, so it could hold anybody's comments. Remove it, and try again.`)
  if (!existsSync(folder)) ignored.delete(folder)
  make(worktree, folder)
  ignoreFolder(worktree, NAME)
  return name === undefined ? folder : make(worktree, join(folder, name))
}

function make(worktree: string, folder: string): string {
  mkdirSync(folder, { recursive: true })
  if (reallyContains(worktree, folder)) return folder
  throw new Error(`${folder} is a link that leads out of the worktree. Remove the link, and try again.`)
}

/**
 * Keeps a folder of this name, in any worktree of the repository, out of everybody's changes: in the repository's own list of
 * exceptions, which is no part of them either.
 */
export function ignoreFolder(worktree: string, name: string): void {
  const key = join(worktree, name)
  if (ignored.has(key)) return
  ignored.add(key)
  try {
    const file = resolve(worktree, parseLine(gitSync(worktree, ['rev-parse', '--git-path', 'info/exclude'])))
    const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
    if (text.includes(`${name}/`)) return
    mkdirSync(dirname(file), { recursive: true })
    appendFileSync(file, `${text === '' || text.endsWith('\n') ? '' : '\n'}${name}/\n`)
  } catch {
    // Comments are worth more than a tidy `git status`.
  }
}
