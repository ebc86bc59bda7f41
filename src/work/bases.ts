import type { BaseOption } from '../../common/records/work.ts'
import type { WorktreeSession } from './worktree-session.ts'

/** What a change is compared with, and the unmerged branch it sits on. */
export interface Base {
  /** A commit id, or "HEAD". */
  base: string
  stackedOn?: string
}

/** Where a worktree and its repository's branches stand. The check has it at hand for a whole repository at once. */
export interface Position {
  /** The commit checked out; '' before the first one. */
  head: string
  /** Absent when HEAD is detached. */
  branch?: string
  /** Commits by full ref, as `readBranches` gives them. */
  branches: ReadonlyMap<string, string>
}

/** Works out what each change is compared with, and keeps the bases that the person picked. */
export class Bases {
  constructor(_options: { persist: boolean }) {}

  /** The base of a worktree among these targets ("main", "origin/main"); without a position, git is asked for it. */
  async baseOf(
    _worktree: string,
    _targets: readonly string[],
    _stackable: ReadonlySet<string> = new Set(),
    _cutPoint = false,
    _position?: Position,
  ): Promise<Base> {
    return { base: 'HEAD' }
  }

  /** The ref that the person picked for a worktree. */
  picked(_worktree: string): string | undefined {
    return undefined
  }

  /** Picks a worktree's base; null gives it back to the automatic choice. */
  pick(_worktree: string, _ref: string | null): void {}

  /** The bases a person may pick for a change, fewest commits ahead first. */
  async options(_session: WorktreeSession): Promise<BaseOption[]> {
    return []
  }
}
