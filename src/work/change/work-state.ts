import { asObject, objectOrNone } from '../../../common/json-values.ts'
import { oncePer } from '../../../common/once.ts'
import type { RiskMark, RiskMarks } from '../../../common/records/risks.ts'
import type { ArchiveEntry } from '../../../common/records/work.ts'
import { home } from '../../base/state/home.ts'
import { stateFile } from '../../base/state/state-file.ts'

/** `workspace.json`: the watched repositories, and the user's marks by change id. */
export interface WorkspaceState {
  /** Paths of the main checkouts. */
  repos?: string[]
  archived?: Record<string, ArchiveEntry>
  /** The page's hash of each viewed file, by path. */
  viewed?: Record<string, Record<string, string>>
  /** The SHA-1 of the copy of each viewed file, by path. The path with `\0at` appended has the time of viewing. */
  snapshots?: Record<string, Record<string, string>>
  riskMarks?: Record<string, RiskMarks>
  /** Headlines of risks that were no problem, oldest first. */
  notAProblem?: Record<string, string[]>
  /** Keys of issues. */
  dismissed?: Record<string, string[]>
  /** When a deleted change with entries here was first missed, in milliseconds. */
  missed?: Record<string, number>
}

const hasRepos = (stored: unknown) => Array.isArray(asObject(stored).repos)

/** The list of repositories is always stored, even if it is empty. A file that has lost it is damaged. */
const isWhole = (stored: unknown, readCopy: () => unknown) =>
  objectOrNone(stored) && (hasRepos(stored) || !hasRepos(readCopy()))

const file = () => stateFile<WorkspaceState>(home('workspace.json'), {}, isWhole, { indent: 2 })

/** Marks that belong to the current change of a worktree, and are swapped with it. */
const PER_CHANGE = ['viewed', 'snapshots', 'riskMarks', 'notAProblem', 'dismissed'] as const
type PerChange = (typeof PER_CHANGE)[number]
type Entry<K extends PerChange> = NonNullable<WorkspaceState[K]>[string]

const MAX_HEADLINES = 20

/** Returns the content of the file. It is shared, so never modify it or the results of the functions below. */
export const loadState = (): WorkspaceState => soundState(file().read())

const isText = (value: unknown) => typeof value === 'string'
const isObject = (value: unknown) => asObject(value) === value
const hasTexts = (value: unknown) => isObject(value) && Object.values(asObject(value)).every(isText)
const isTexts = (value: unknown) => Array.isArray(value) && value.every(isText)

const ENTRIES: Record<PerChange | 'archived', (entry: unknown) => boolean> = {
  archived: isObject,
  viewed: hasTexts,
  snapshots: hasTexts,
  riskMarks: hasTexts,
  notAProblem: isTexts,
  dismissed: isTexts,
}

/** Drops invalid entries, such as from manual edits or a damaged disk, and keeps the others. */
const soundState = oncePer((stored: WorkspaceState): WorkspaceState => {
  const state: Record<string, unknown> = { ...stored }
  if (stored.repos) state.repos = Array.isArray(stored.repos) ? stored.repos.filter(isText) : []
  for (const [key, isSound] of Object.entries(ENTRIES)) {
    if (key in state)
      state[key] = Object.fromEntries(Object.entries(asObject(state[key])).filter(([, entry]) => isSound(entry)))
  }
  return state
})

export const loadRepos = (): string[] => loadState().repos ?? []

/** Updates the list as it is in the file now: another engine or `quillmap add` may have changed it. */
export function changeRepos(change: (repos: string[]) => string[]): string[] {
  const state = changeState((before) => ({ ...before, repos: [...new Set(change(before.repos ?? []))] }))
  return state.repos ?? []
}

export const loadArchived = (): Record<string, ArchiveEntry> => loadState().archived ?? {}

export function saveArchived(archived: Record<string, ArchiveEntry>): void {
  changeState((before) => ({ ...before, archived }))
}

export const loadViewed = (): NonNullable<WorkspaceState['viewed']> => loadState().viewed ?? {}

export function saveViewed(id: string, files: Entry<'viewed'>): void {
  changeEntry('viewed', id, () => (Object.keys(files).length > 0 ? files : undefined))
}

export const loadSnapshots = (): NonNullable<WorkspaceState['snapshots']> => loadState().snapshots ?? {}

export function saveSnapshots(id: string, files: Entry<'snapshots'>): void {
  changeEntry('snapshots', id, () => files)
}

export const loadRiskMarks = (): Record<string, RiskMarks> => loadState().riskMarks ?? {}

/** Marks a risk; without `mark`, removes its mark. */
export function saveRiskMark(id: string, risk: string, mark?: RiskMark): void {
  changeEntry('riskMarks', id, (before) => {
    const { [risk]: _, ...others } = before ?? {}
    const marks: RiskMarks = mark ? { ...before, [risk]: mark } : others
    return Object.keys(marks).length > 0 ? marks : undefined
  })
}

export const loadNotAProblem = (id: string): string[] => loadState().notAProblem?.[id] ?? []

export function saveNotAProblem(id: string, headline: string, on: boolean): void {
  changeEntry('notAProblem', id, (before = []) => {
    const others = before.filter((known) => known !== headline)
    const headlines = on ? [...others, headline].slice(-MAX_HEADLINES) : others
    return headlines.length > 0 ? headlines : undefined
  })
}

export const loadDismissed = (): Record<string, string[]> => loadState().dismissed ?? {}

export function saveDismissed(id: string, issues: string[]): void {
  changeEntry('dismissed', id, () => (issues.length > 0 ? issues : undefined))
}

/**
 * Called when a worktree gets another change. Stores the marks of the previous one, and restores those of a change that
 * comes back.
 */
export function changeMarks(id: string, before: string, now: string): void {
  const aside = (name: string) => `${id}|${name}`
  changeState((state) => {
    const marks = PER_CHANGE.flatMap((key) => {
      const { [id]: old, [aside(now)]: own, ...others } = (state[key] ?? {}) as Record<string, unknown>
      if (old === undefined && own === undefined) return []
      return [
        [
          key,
          { ...others, ...(old !== undefined && { [aside(before)]: old }), ...(own !== undefined && { [id]: own }) },
        ],
      ]
    })
    return { ...state, ...Object.fromEntries(marks) }
  })
}

/** Moves all marks of a worktree, including those of its other changes, to another id. */
export function moveMarks(from: string, to: string): void {
  const idNow = (id: string) => (id === from || id.startsWith(`${from}|`) ? to + id.slice(from.length) : id)
  changeState((state) => {
    const moved = Object.keys(ENTRIES).flatMap((key) => {
      const marks = state[key as keyof typeof ENTRIES]
      return marks ? [[key, Object.fromEntries(Object.entries(marks).map(([id, entry]) => [idNow(id), entry]))]] : []
    })
    return { ...state, ...Object.fromEntries(moved) }
  })
}

/** Deletes the marks of changes that are gone and that the user hasn't looked at since `before`. */
export function forgetGone(isGone: (id: string) => boolean, before: number): void {
  changeState((state) => {
    const perChange = Object.keys(ENTRIES) as (keyof typeof ENTRIES)[]
    const gone = new Set(perChange.flatMap((key) => Object.keys(state[key] ?? {})).filter(isGone))
    const last = new Map(Array.from(gone, (id) => [id, lastViewed(state, id) ?? state.missed?.[id] ?? Date.now()]))
    const isOld = (id: string) => (last.get(id) ?? before) < before
    const kept = perChange.flatMap((key) =>
      state[key] ? [[key, Object.fromEntries(Object.entries(state[key]).filter(([id]) => !isOld(id)))]] : [],
    )
    const missed = Object.fromEntries([...last].filter(([id]) => !isOld(id)))
    return { ...state, ...Object.fromEntries(kept), missed }
  })
}

/** Returns when the user last viewed a file of the change or archived it, if known. */
function lastViewed({ snapshots, archived }: WorkspaceState, id: string): number | undefined {
  const viewed = Object.entries(snapshots?.[id] ?? {}).flatMap(([path, at]) => (path.endsWith('\0at') ? +at : []))
  const times = [...viewed, archived?.[id]?.at ?? 0].filter((at) => at > 0)
  return times.length > 0 ? Math.max(...times) : undefined
}

/** Updates the entry of one change. Removes it if `change` returns undefined. */
function changeEntry<K extends PerChange>(
  key: K,
  id: string,
  change: (before: Entry<K> | undefined) => Entry<K> | undefined,
): void {
  changeState((state) => {
    const { [id]: before, ...others } = (state[key] ?? {}) as Record<string, Entry<K>>
    const after = change(before)
    return { ...state, [key]: after ? { ...others, [id]: after } : others }
  })
}

function changeState(change: (before: WorkspaceState) => WorkspaceState): WorkspaceState {
  return file().change((before) => change(soundState(before)))
}
