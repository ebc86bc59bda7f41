import { basename, extname } from 'node:path/posix'
import type { DiffFile } from '../../../common/records/diff.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { textsAt } from './texts-at.ts'
import { readWorking, readWorkingStart } from './working-files.ts'

// A branch can declare any file as binary in its attributes, or put a zero into its code, which few languages mind. Git
// then neither prints nor finds its lines.

const CODE =
  /\.(?:[cm]?[jt]sx?|py|go|rb|php|java|kts?|swift|rs|[ch]|cc|cpp|cs|sh|bash|ps1|sql|vue|svelte|html?|css|json|ya?ml|toml)$|(?:^|\/)(?:Dockerfile|Makefile)$/i

/** Whether a file is always read as text. */
export const isCode = (path: string): boolean => CODE.test(path)

// The number of bytes in which git looks for zeros.
const BYTES = 8000
// In bytes. Git decides on longer files.
const MOST_ATTRIBUTES = 1024 * 1024
// Limits the texts in memory.
const TEXTS_AT_ONCE = 100

/** Returns the text files among `files`, which git treats as binary. */
export function textsAmong(repo: string, revision: string, files: readonly DiffFile[]): DiffFile[] {
  const now = files.filter(
    (file) => file.status === 'deleted' || isCode(file.path) || isText(readWorkingStart(repo, file.path, BYTES)),
  )
  const found: DiffFile[] = []
  for (let at = 0; at < now.length; at += TEXTS_AT_ONCE) {
    const some = now.slice(at, at + TEXTS_AT_ONCE)
    const before = textsAt(
      repo,
      revision,
      some.flatMap(({ oldPath }) => oldPath ?? []),
    )
    found.push(...some.filter(({ path, oldPath }) => isCode(path) || isText(before.get(oldPath ?? '') ?? '')))
  }
  return found
}

/** Whether git would treat it as text if no attribute decided. */
export const isText = (text: string): boolean => !text.slice(0, BYTES).includes('\0')

/** Worktrees whose attributes hide source files. */
const hiding = new Set<string>()

/** Updates the `textFlag` of a worktree. `paths` are all its files. */
export function lookForHiddenText(repo: string, paths: readonly string[], globs: readonly string[]): void {
  const endings = new Set(globs.map((glob) => extname(glob)))
  const attributes = paths.filter((path) => basename(path) === '.gitattributes')
  const isHidden = attributes.some((path) => hidesSome(readWorking(repo, path, MOST_ATTRIBUTES), endings))
  const hidden = globs.map((glob) => `:(attr:-diff)${glob}`)
  const args = ['ls-files', '--cached', '--others', '--exclude-standard', '-z', '--', ...hidden]
  if (isHidden && parseListing(gitSync(repo, args, { onFailure: 'output' })).length > 0) hiding.add(repo)
  else hiding.delete(repo)
}

/**
 * Most attributes only declare images as binary. Checking that first saves a git command. Returns true for '', since
 * `readWorking` may have refused to read the file.
 */
function hidesSome(attributes: string, endings: ReadonlySet<string>): boolean {
  if (attributes === '') return true
  return attributes.split('\n').some((line) => {
    const [, ending] = /^[^\s"]*(\.\w+)\s/.exec(line.trimStart()) ?? []
    return /(?:^|\s)(?:-diff|binary)\b/.test(line) && !(ending && !endings.has(ending.toLowerCase()))
  })
}

/** Returns the option with which `git grep` skips binary files, or searches all if it would skip source files. */
export const textFlag = (repo: string): string => (hiding.has(repo) ? '--text' : '-I')
