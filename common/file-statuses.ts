interface StatusFacts {
  /** The group in which the map filters and marks the file. */
  kind: 'added' | 'modified' | 'deleted'
  /** The mark in lists. */
  letter: string
  /** For lists; '' for the usual status. */
  word: string
}

/** The effects that a change can have on a file as a whole. */
export const FILE_STATUSES = {
  modified: { kind: 'modified', letter: 'M', word: '' },
  added: { kind: 'added', letter: 'A', word: 'new' },
  deleted: { kind: 'deleted', letter: 'D', word: 'deleted' },
  renamed: { kind: 'modified', letter: 'R', word: 'renamed' },
} satisfies Record<string, StatusFacts>

export type FileStatus = keyof typeof FILE_STATUSES
export type ChangeKind = (typeof FILE_STATUSES)[FileStatus]['kind']
