/** A tracked file that differs between a revision and the working tree. */
export interface Change {
  path: string
  /** Differs from `path` only for a renamed file. */
  oldPath: string
  /** As git prints it: "A", "D", "M", "R", "T" (became a link) or "U" (conflict). */
  status: string
  modes: string
  /** Blob id; all zeros if the file is new. */
  before: string
  /**
   * Blob id; all zeros if the file was deleted, '' if git hasn't computed it because the file differs from the index.
   */
  after: string
}

/** Lists the changed files, in the order of their patches. This takes a fifth of the time. */
export const NAMING = ['--raw', '--no-abbrev', '-z']

/** `rest` is the output after the list of files. */
export function parseChanges(text: string): { changes: Change[]; rest: string } {
  const fields = text.split('\0')
  const changes: Change[] = []
  let at = 0
  while (fields[at]!.startsWith(':')) {
    const [oldMode = '', newMode = '', before = '', after = '', kind = ''] = fields[at++]!.slice(1).split(' ')
    const oldPath = fields[at++]!
    const status = kind[0]!
    const path = status === 'R' || status === 'C' ? fields[at++]! : oldPath
    const isUnknown = status !== 'D' && /^0+$/.test(after)
    changes.push({ path, oldPath, status, modes: `${oldMode} ${newMode}`, before, after: isUnknown ? '' : after })
  }
  return { changes, rest: fields.slice(at).join('\0') }
}
