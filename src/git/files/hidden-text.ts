import { basename, extname } from 'node:path/posix'
import type { DiffFile } from '../../../common/records/diff.ts'
import { parseListing } from '../run/listing.ts'
import { gitSync } from '../run/run-git.ts'
import { textsAt } from './texts-at.ts'
import { readWorking, readWorkingStart } from './working-files.ts'

// A branch can bring attributes along that say of any file that it is binary, or put a zero into its code, which few languages
// mind. Git then shows no lines of it, and finds nothing in it.

const CODE =
  /\.(?:[cm]?[jt]sx?|py|go|rb|php|java|kts?|swift|rs|[ch]|cc|cpp|cs|sh|bash|ps1|sql|vue|svelte|html?|css|json|ya?ml|toml)$|(?:^|\/)(?:Dockerfile|Makefile)$/i

/** Whether a file is read as a text whatever is in it. */
export const isCode = (path: string): boolean => CODE.test(path)

// How much git itself looks at when no attribute tells.
const BYTES = 8000
// Nobody writes longer ones.
const MOST_ATTRIBUTES = 1024 * 1024
// So many texts are held at a time.
const TEXTS_AT_ONCE = 100

/** Of files that git takes for binary since a revision, those that are text all the same. */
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

/** Whether git would take it for a text by itself. */
export const isText = (text: string): boolean => !text.slice(0, BYTES).includes('\0')

/** Worktrees whose attributes hide source files. */
const hiding = new Set<string>()

/** Finds out whether searches of a worktree have to look into files that its attributes hide; `paths` are all its files. */
export function lookForHiddenText(repo: string, paths: readonly string[], globs: readonly string[]): void {
  const endings = new Set(globs.map((glob) => extname(glob)))
  const attributes = paths.filter((path) => basename(path) === '.gitattributes')
  const isHidden = attributes.some((path) => hidesSome(readWorking(repo, path, MOST_ATTRIBUTES), endings))
  const hidden = globs.map((glob) => `:(attr:-diff)${glob}`)
  const args = ['ls-files', '--cached', '--others', '--exclude-standard', '-z', '--', ...hidden]
  if (isHidden && parseListing(gitSync(repo, args, { allowFail: true })).length > 0) hiding.add(repo)
  else hiding.delete(repo)
}

/** Whether attributes may pass files with such an ending for binary. Most do so with images alone, and git needn't be asked. */
function hidesSome(attributes: string, endings: ReadonlySet<string>): boolean {
  return attributes.split('\n').some((line) => {
    const [, ending] = /^[^\s"]*(\.\w+)\s/.exec(line.trimStart()) ?? []
    return /(?:^|\s)(?:-diff|binary)\b/.test(line) && !(ending && !endings.has(ending.toLowerCase()))
  })
}

/** Keeps `git grep` out of binary files. Where it would pass over source as well, has it take all files for text instead. */
export const textFlag = (repo: string): string => (hiding.has(repo) ? '--text' : '-I')
