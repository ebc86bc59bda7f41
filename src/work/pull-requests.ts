import type { PrInfo } from '../../common/records/work.ts'

/** The pull requests of branches, looked up in the background. */
export class PullRequests {
  constructor(_onChange: () => void) {}

  /** What the latest lookup found; null when it found none. */
  of(_repo: string, _branch: string): PrInfo | null {
    return null
  }

  /** Looks a branch up again, unless that was done a short while ago. */
  lookUp(_repo: string, _worktree: string, _branch: string): void {}
}
