import { gitWithTimeout } from '../run/run-git.ts'

/** One file that differs from HEAD or the index. */
export interface StatusEntry {
  /** The path now. A worktree or repository inside this one is given as its folder, ending in "/". */
  path: string
  /** Two letters as git writes them: the index, then the working tree; "??" for an untracked file. */
  code: string
  /** The path before, when git sees a rename or copy. */
  oldPath?: string
}

/** What isn't committed in a worktree, untracked files one by one; rejects when git can't tell. */
export async function readStatus(worktree: string): Promise<StatusEntry[]> {
  return parseStatus(await gitWithTimeout(worktree, ['status', '--porcelain', '-z', '--untracked-files=all']))
}

/** What git ignores in a worktree: files and whole folders, these without a "/" at the end. None when it doesn't say. */
export async function readIgnored(worktree: string): Promise<Set<string>> {
  const args = ['status', '--porcelain', '-z', '--ignored=matching', '--untracked-files=all']
  const entries = parseStatus(await gitWithTimeout(worktree, args, { allowNo: true }))
  return new Set(entries.flatMap(({ code, path }) => (code === '!!' ? path.replace(/\/$/, '') : [])))
}

/** Reads what `git status --porcelain -z` prints. */
export function parseStatus(text: string): StatusEntry[] {
  const entries: StatusEntry[] = []
  const fields = text.split('\0')
  for (let at = 0; at < fields.length; at++) {
    const field = fields[at]!
    if (field === '') continue
    const entry: StatusEntry = { path: field.slice(3), code: field.slice(0, 2) }
    // The old path follows as a field of its own.
    if (/[RC]/.test(entry.code)) entry.oldPath = fields[++at]
    entries.push(entry)
  }
  return entries
}
