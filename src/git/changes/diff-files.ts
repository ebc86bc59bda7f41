import type { DiffHunk } from '../../../common/records/diff.ts'
import { gitPartialOutput } from '../run/run-git.ts'
import { parseUnifiedDiff } from './unified-diff.ts'

/** Stands for a file that isn't there. */
export const NO_FILE = '/dev/null'

/**
 * The hunks between two files, wherever they lie, whatever diff program the person has set; none when they are equal or
 * can't be compared.
 */
export async function diffFiles(worktree: string, before: string, after: string): Promise<DiffHunk[]> {
  const options = ['--no-index', '--no-color', '--no-ext-diff', '--no-textconv', '-U3']
  const [file] = parseUnifiedDiff(await gitPartialOutput(worktree, ['diff', ...options, '--', before, after]))
  return file?.hunks ?? []
}
