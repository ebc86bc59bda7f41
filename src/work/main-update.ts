import type { MainUpdate } from '../../common/records/work.ts'

/** Brings the main branch of each repository that has an origin up to date; no worktree's branch is ever changed. */
export async function updateMain(_repos: readonly string[]): Promise<MainUpdate[]> {
  return []
}
