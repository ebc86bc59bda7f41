/** A tracked file that differs between a revision and the working tree, without what differs in it. */
export interface Change {
  path: string
  /** The same unless it was renamed. */
  oldPath: string
  /** A letter: "A", "D", "M" and "R" as one expects, "T" for a file that became a link, "U" for one in conflict. */
  status: string
  modes: string
  /** The id of its blob at the revision; of zeros if there is none. */
  before: string
  /** The same for the working tree; '' if the file there isn't what the index has, so that git hasn't given it an id. */
  after: string
}

/** Has git only name the changed files, in the order in which it writes their patches: that takes it a fifth of the time. */
export const NAMING = ['--raw', '--no-abbrev', '-z']

/** Reads what git prints when it names changed files; `rest` is what follows on their names. */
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
