import type { AgentSession } from '../../../common/records/agents.ts'
import type { ArchiveEntry } from '../../../common/records/work.ts'
import { loadAdded } from '../change/added-work.ts'
import { loadArchived } from '../change/work-state.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'

/** How many of the newest changes in each repository are analyzed automatically. */
const LOADED_PER_PROJECT = 5

type Work = Pick<WorktreeSession, 'id' | 'repo' | 'active' | 'review' | 'touchedAt' | 'workKey'> & {
  agents: readonly AgentSession[]
}

export interface WantedChanges {
  archived: Readonly<Record<string, ArchiveEntry>>
  added: ReadonlySet<string>
  onScreen: ReadonlySet<string>
}

/** Decides which changes to analyze, and postpones the others until the user asks for them. */
export class ChangeLoader {
  /** Ids of changes that are listed but not analyzed. */
  older: ReadonlySet<string> = new Set()
  /** False until all worktrees have been checked once: before that, the newest changes aren't known. */
  isSorted = false
  readonly #held = new Set<string>()
  readonly #read: (id: string) => void

  constructor(read: (id: string) => void) {
    this.#read = read
  }

  /** Analyzes a change now, or later if it is an older one. */
  load(id: string): void {
    if (!this.isSorted || this.older.has(id)) this.#held.add(id)
    else this.#read(id)
  }

  /**
   * Updates the list of older changes and analyzes postponed ones that no longer belong to it. Returns whether the list has
   * changed.
   */
  sort(work: Iterable<Work>, onScreen: ReadonlySet<string>): boolean {
    const before = this.isSorted && [...this.older].join()
    this.older = olderChanges(work, { archived: loadArchived(), added: loadAdded(), onScreen })
    this.isSorted = true
    for (const id of this.#held) {
      if (this.older.has(id)) continue
      this.#held.delete(id)
      this.#read(id)
    }
    return [...this.older].join() !== before
  }
}

/** Returns the ids of changes that are archived, or too old and neither open nor added by the user. */
export function olderChanges(sessions: Iterable<Work>, { archived, added, onScreen }: WantedChanges): Set<string> {
  const projects = new Map<string, { change: Work; last: number; working: boolean }[]>()
  for (const change of sessions) {
    if (!change.active || change.review) continue
    const own = change.agents.filter((agent) => !agent.elsewhere)
    const last = Math.max(change.touchedAt ?? 0, ...own.map((agent) => agent.lastSeen))
    const entry = { change, last, working: own.some((agent) => agent.state === 'working') }
    projects.set(change.repo, [...(projects.get(change.repo) ?? []), entry])
  }
  const older = new Set<string>()
  for (const project of projects.values()) {
    // Archived changes count towards the limit, so that archiving one doesn't load another.
    for (const [place, { change, working }] of project.sort((a, b) => b.last - a.last).entries()) {
      const tooOld = place >= LOADED_PER_PROJECT && !working && !added.has(change.id)
      if (!onScreen.has(change.id) && (tooOld || isArchived(change, archived[change.id]))) older.add(change.id)
    }
  }
  return older
}

/** Whether a change is archived and hasn't been edited since. */
function isArchived({ workKey }: Work, entry: ArchiveEntry | undefined): boolean {
  return !!entry && (!entry.key || !workKey || entry.key === workKey)
}
