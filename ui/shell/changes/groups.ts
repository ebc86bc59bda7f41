import { addTo } from '../../../common/group-by.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { workingAgent } from '../../core/change/changes.ts'
import { changedFiles } from './status.ts'

/** In the list's order: what waits for the person comes first. */
const GROUPS = ['waiting', 'working', 'idle', 'other', 'empty'] as const

export type Group = (typeof GROUPS)[number]

export interface ListRow {
  change: WorkItem
  /** It follows the change whose branch it was built on. */
  stacked: boolean
}

export interface GroupedList {
  /** What has something in it. */
  main: ListRow[]
  /** Worktrees in which nothing happened yet. */
  empty: ListRow[]
  /** The group of each change that stands by itself, by its id. */
  groups: Map<string, Group>
}

/** The group of a change that stands by itself. */
export function groupOf(change: WorkItem, needsYou: boolean): Group {
  const { agents, pr, review, ahead } = change
  if (needsYou) return 'waiting'
  if (!review && workingAgent(change)) return 'working'
  if (!review && agents.length) return 'idle'
  const isEmpty = !changedFiles(change) && (change.summary || !ahead)
  return isEmpty && !pr && !review ? 'empty' : 'other'
}

/** Puts changes in the order of the list, each followed by those that are stacked on it. */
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
  // Branches can each name the other as their parent: then one of them has to begin.
  placeAll(changes.filter((change) => !placed.has(change)))

  const { empty, ...others } = rows
  return { main: Object.values(others).flat(), empty, groups }
}
