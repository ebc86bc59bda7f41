/** One file of a unified diff. */
export interface DiffFile {
  /** The path after the change, relative to the worktree's top folder. */
  path: string
  /** The path before the change: equal to `path` unless renamed, so ask `status` for renames. Null for untracked files. */
  oldPath: string | null
  status: 'modified' | 'added' | 'deleted' | 'renamed'
  /** Empty for binary files, pure renames and mode changes. */
  hunks: DiffHunk[]
  added: number
  removed: number
  /** Not all of its changed lines are in `hunks`: they are too many, or can't be read. The counts tell of all. */
  cut?: true
  binary?: true
  untracked?: true
}

export interface DiffHunk {
  /** The whole header line as git wrote it, section text included. */
  header: string
  oldStart: number
  newStart: number
  lines: DiffLine[]
}

export interface DiffLine {
  /** Added, removed or context. */
  t: '+' | '-' | ' '
  /** The line without its marker; a carriage return at its end stays. */
  text: string
  /** On removed and context lines only. */
  oldNo?: number
  /** On added and context lines only. */
  newNo?: number
}
