import type { AgentSession } from '../../../common/records/agents.ts'
import type { ArchiveEntry } from '../../../common/records/work.ts'
import { loadAdded } from '../session/added-work.ts'
import { loadArchived } from '../session/work-state.ts'
import type { WorktreeSession } from '../session/worktree-session.ts'

/** The newest changes of each repository, which are read without being asked for. */
const LOADED_PER_PROJECT = 5

type Work = Pick<WorktreeSession, 'id' | 'repo' | 'active' | 'review' | 'touchedAt' | 'workKey'> & {
  agents: readonly AgentSession[]
}

export interface Wishes {
  archived: Readonly<Record<string, ArchiveEntry>>
  added: ReadonlySet<string>
  onScreen: ReadonlySet<string>
}

/** Decides which changes are read now, and holds the others back until they are wanted. */
export class WorkSorter {
  /** Ids of work that is listed, but read only when it changes or is asked for. */
  older: ReadonlySet<string> = new Set()
  /** Whether the newest work is known: all worktrees have to be seen first. */
  isSorted = false
  readonly #held = new Set<string>()
  readonly #read: (id: string) => void

  constructor(read: (id: string) => void) {
    this.#read = read
  }

  /** Has a change read, or holds it back. */
  bringIn(id: string): void {
    if (!this.isSorted || this.older.has(id)) this.#held.add(id)
    else this.#read(id)
  }

  /** Chooses anew, and has held changes read that are wanted now. Tells whether the list is another one since. */
  sort(work: Iterable<Work>, onScreen: ReadonlySet<string>): boolean {
    const before = this.isSorted && [...this.older].join()
    this.older = olderWork(work, { archived: loadArchived(), added: loadAdded(), onScreen })
    this.isSorted = true
    for (const id of this.#held) {
      if (this.older.has(id)) continue
      this.#held.delete(id)
      this.#read(id)
    }
    return [...this.older].join() !== before
  }
}

/** The ids of the work that is listed but not read: what was put away, and what is too old unless somebody wants it. */
export function olderWork(sessions: Iterable<Work>, { archived, added, onScreen }: Wishes): Set<string> {
  const projects = new Map<string, { work: Work; last: number; working: boolean }[]>()
  for (const work of sessions) {
    if (!work.active || work.review) continue
    const own = work.agents.filter((agent) => !agent.elsewhere)
    const last = Math.max(work.touchedAt ?? 0, ...own.map((agent) => agent.lastSeen))
    const entry = { work, last, working: own.some((agent) => agent.state === 'working') }
    projects.set(work.repo, [...(projects.get(work.repo) ?? []), entry])
  }
  const older = new Set<string>()
  for (const project of projects.values()) {
    // Archived work keeps its place: putting one change away must not have the next one read.
    for (const [place, { work, working }] of project.sort((a, b) => b.last - a.last).entries()) {
      const tooOld = place >= LOADED_PER_PROJECT && !working && !added.has(work.id)
      if (!onScreen.has(work.id) && (tooOld || isPutAway(work, archived[work.id]))) older.add(work.id)
    }
  }
  return older
}

/** Archived, and as it was then. */
function isPutAway({ workKey }: Work, entry: ArchiveEntry | undefined): boolean {
  return !!entry && (!entry.key || !workKey || entry.key === workKey)
}
