import { addTo } from '../../../common/group-by.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { workingAgent } from '../../core/change/changes.ts'
import { changedFiles } from './status.ts'

/** In the order of the list. */
const GROUPS = ['waiting', 'working', 'idle', 'other', 'empty'] as const

export type Group = (typeof GROUPS)[number]

export interface ListRow {
  change: WorkItem
  /** Whether the row follows the change whose branch this one is based on. */
  stacked: boolean
}

export interface GroupedList {
  /** All groups except `empty`. */
  main: ListRow[]
  /** Worktrees without changes. */
  empty: ListRow[]
  /** The groups of changes that aren't stacked, by change id. */
  groups: Map<string, Group>
}

/** Returns the group of a change that isn't stacked. Stacked changes are in their parent's group. */
export function groupOf(change: WorkItem, needsYou: boolean): Group {
  const { agents, pr, review, ahead } = change
  if (needsYou) return 'waiting'
  if (!review && workingAgent(change)) return 'working'
  if (!review && agents.length) return 'idle'
  const isEmpty = !changedFiles(change) && (change.summary || !ahead)
  return isEmpty && !pr && !review ? 'empty' : 'other'
}

/** Sorts changes by group. Each one is followed by those that are stacked on it. */
export function groupChanges(changes: readonly WorkItem[], groupFor: (change: WorkItem) => Group): GroupedList {
  const branches = new Set(changes.map((change) => change.branch))
  const stackedOn = new Map<string, WorkItem[]>()
  for (const change of changes) {
    const parent = change.stackedOn
    if (parent) addTo(stackedOn, parent, change)
  }
  const rows: Record<Group, ListRow[]> = { waiting: [], working: [], idle: [], other: [], empty: [] }
  const groups = new Map<string, Group>()
  const placed = new Set<WorkItem>()

  const place = (change: WorkItem, group: Group, stacked: boolean) => {
    if (placed.has(change)) return
    placed.add(change)
    rows[group].push({ change, stacked })
    for (const child of stackedOn.get(change.branch) ?? []) place(child, group, true)
  }
  const placeAll = (some: readonly WorkItem[]) => {
    const wanted = some.map((change) => ({ change, group: groupFor(change) }))
    for (const next of GROUPS) {
      for (const { change, group } of wanted) {
        if (group !== next || placed.has(change)) continue
        groups.set(change.id, group)
        place(change, group, false)
      }
    }
  }
  placeAll(changes.filter((change) => !branches.has(change.stackedOn ?? '')))
  // Branches can name each other as their parent, so start with any of them.
  placeAll(changes.filter((change) => !placed.has(change)))

  const { empty, ...others } = rows
  return { main: Object.values(others).flat(), empty, groups }
}
