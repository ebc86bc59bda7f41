import type { DiffHunk } from '../../../common/records/diff.ts'
import { git } from '../run/run-git.ts'
import { parseUnifiedDiff } from './unified-diff.ts'

/** Represents a missing file in `diffFiles`. */
export const NO_FILE = '/dev/null'

/** Ignores the user's own diff program. Returns an empty list if the files are equal or can't be compared. */
export async function diffFiles(worktree: string, before: string, after: string): Promise<DiffHunk[]> {
  const options = ['--no-index', '--no-color', '--no-ext-diff', '--no-textconv', '-U3']
  const [file] = parseUnifiedDiff(
    await git(worktree, ['diff', ...options, '--', before, after], { onFailure: 'output' }),
  )
  return file?.hunks ?? []
}
