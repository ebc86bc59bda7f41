import { readWorking } from '../git/files.ts'

// Beyond this a file is data, whatever its name says.
const MAX_BYTES = 3 * 1024 * 1024

/** The text of a file of the worktree that is read without being part of a change; '' for a huge one. */
export const readSource = (repo: string, path: string): string => readWorking(repo, path, MAX_BYTES)
