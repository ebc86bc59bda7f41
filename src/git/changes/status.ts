import { changedSinceNow } from '../../base/files/changed-since.ts'
import { git, IN_CHECKS } from '../run/run-git.ts'

export interface StatusEntry {
  /** A nested worktree or repository is listed as a folder that ends in "/". */
  path: string
  /** Two letters, for the index and the working tree; "??" for an untracked file. */
  code: string
  /** Only for a renamed or copied file. */
  oldPath?: string
}

/** The files and folders that git ignores, without a "/" at the end. */
export interface Ignored {
  paths: ReadonlySet<string>
  /** Whether a file or folder may have changed since they were read, together with the status. */
  isChanged(path: string): boolean
}

const STATUS = ['status', '--porcelain', '-z', '--untracked-files=all']
const WITH_IGNORED = [...STATUS, '--ignored=matching']

/** Lists each untracked file. Rejects with git's error. `paths` limits it to these files and folders. */
export async function readStatus(worktree: string, paths: readonly string[] = []): Promise<StatusEntry[]> {
  return parseStatus(await git(worktree, ['--literal-pathspecs', ...STATUS, '--', ...paths], IN_CHECKS))
}

/** Returns the entries of a whole worktree in git's order, after those of `paths` were read again. */
export function withNewStatus<T extends StatusEntry>(
  before: readonly T[],
  paths: readonly string[],
  now: readonly T[],
): T[] {
  const isReadAgain = ({ path }: T) => paths.some((each) => path === each || path.startsWith(`${each}/`))
  const rank = ({ code, path }: T) => (code === '??' ? 1 : 0) + path
  return [...before.filter((entry) => !isReadAgain(entry)), ...now].sort((a, b) => (rank(a) < rank(b) ? -1 : 1))
}

/** Also returns what git ignores, with the same command. Rejects with git's error. */
export async function readStatusAndIgnored(worktree: string): Promise<{ entries: StatusEntry[]; ignored: Ignored }> {
  const isChanged = changedSinceNow(worktree)
  const listed = parseStatus(await git(worktree, WITH_IGNORED, IN_CHECKS))
  return { entries: listed.filter(({ code }) => code !== '!!'), ignored: { paths: ignoredIn(listed), isChanged } }
}

/** Returns files and folders, without a "/" at the end. Empty if git exits with an error. */
export async function readIgnored(worktree: string): Promise<Set<string>> {
  return ignoredIn(parseStatus(await git(worktree, WITH_IGNORED, { ...IN_CHECKS, onFailure: 'no' })))
}

const ignoredIn = (entries: readonly StatusEntry[]) =>
  new Set(entries.flatMap(({ code, path }) => (code === '!!' ? path.replace(/\/$/, '') : [])))

/** Parses the output of `git status --porcelain -z`. */
export function parseStatus(text: string): StatusEntry[] {
  const entries: StatusEntry[] = []
  const fields = text.split('\0')
  for (let at = 0; at < fields.length; at++) {
    const field = fields[at]!
    if (field === '') continue
    const entry: StatusEntry = { path: field.slice(3), code: field.slice(0, 2) }
    // The old path follows as a separate field.
    if (/[RC]/.test(entry.code)) entry.oldPath = fields[++at]
    entries.push(entry)
  }
  return entries
}
