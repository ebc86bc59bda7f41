import type { FileStatus } from '../file-statuses.ts'

export interface DiffFile {
  /** The path after the change, relative to the worktree's top folder. */
  path: string
  /**
   * The path before the change, or null for untracked files. Also set if the file wasn't renamed: check `status` for
   * that.
   */
  oldPath: string | null
  status: FileStatus
  /** Empty for binary files, pure renames and mode changes. */
  hunks: DiffHunk[]
  added: number
  removed: number
  /** `hunks` is incomplete because the file is too large or unreadable. `added` and `removed` still count all lines. */
  cut?: true
  binary?: true
  /** Whether the change made the file executable. Undefined if that is as before. */
  executable?: boolean
  /** True for a symbolic link, whose only line is the path that it points to. False if a file replaced a link. */
  link?: boolean
  untracked?: true
}

export interface DiffHunk {
  /** The complete header line from git, including the section text. */
  header: string
  oldStart: number
  newStart: number
  lines: DiffLine[]
}

export interface DiffLine {
  /** Added, removed or context. */
  t: '+' | '-' | ' '
  /** The line without its marker, but with a carriage return if there is one. */
  text: string
  /** Only on removed and context lines. */
  oldNo?: number
  /** Only on added and context lines. */
  newNo?: number
  /** The file ends after this line, without a line break. Not set in untracked files. */
  unended?: true
}
