import { gitAsync } from './run-git.ts'

/** One file that differs from HEAD or the index. */
export interface StatusEntry {
  /** The path now. A worktree or repository inside this one is given as its folder, ending in "/". */
  path: string
  /** Two letters as git writes them: the index, then the working tree; "??" for an untracked file. */
  code: string
  /** The path before, when git sees a rename or copy. */
  oldPath?: string
}

/** What isn't committed in a worktree, untracked files one by one; nothing when git can't tell. */
export async function readStatus(worktree: string): Promise<StatusEntry[]> {
  return parseStatus(await gitAsync(worktree, ['status', '--porcelain', '-z', '--untracked-files=all']))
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
