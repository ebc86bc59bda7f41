import { asObject } from '../../../common/json-values.ts'
import type { RiskMark, RiskMarks } from '../../../common/records/risks.ts'
import type { ArchiveEntry } from '../../../common/records/work.ts'
import { oncePer } from '../../base/once.ts'
import { home } from '../../base/state/home.ts'
import { changeJson, readJson } from '../../base/state/json-file.ts'

/** `workspace.json`: the watched repositories, and the reviewer's own marks by session id. */
export interface WorkspaceState {
  /** Main checkouts. */
  repos?: string[]
  archived?: Record<string, ArchiveEntry>
  /** File path to the page's hash of what was viewed. */
  viewed?: Record<string, Record<string, string>>
  /** File path to the SHA-1 of the copy kept when it was viewed; under the path, a NUL and "at" the time as text. */
  snapshots?: Record<string, Record<string, string>>
  riskMarks?: Record<string, RiskMarks>
  /** Headlines of risks that were no problem, oldest first. */
  notAProblem?: Record<string, string[]>
  /** Keys of issues. */
  dismissed?: Record<string, string[]>
  /** When a change that has entries here was first missed, in milliseconds. */
  missed?: Record<string, number>
}

const file = () => home('workspace.json')

/** What the file keeps for each change, by session id. */
const PER_CHANGE = ['viewed', 'snapshots', 'riskMarks', 'notAProblem', 'dismissed'] as const
type PerChange = (typeof PER_CHANGE)[number]
type Entry<K extends PerChange> = NonNullable<WorkspaceState[K]>[string]

const MAX_HEADLINES = 20

/** The whole state as it stands in the file; never change it, nor what the functions below read from it. */
export const loadState = (): WorkspaceState => soundState(readJson<WorkspaceState>(file(), {}))

const isText = (value: unknown) => typeof value === 'string'
const isObject = (value: unknown) => asObject(value) === value
const hasTexts = (value: unknown) => isObject(value) && Object.values(asObject(value)).every(isText)
const isTexts = (value: unknown) => Array.isArray(value) && value.every(isText)

/** What each change's entry has to be. */
const ENTRIES: Record<PerChange | 'archived', (entry: unknown) => boolean> = {
  archived: isObject,
  viewed: hasTexts,
  snapshots: hasTexts,
  riskMarks: hasTexts,
  notAProblem: isTexts,
  dismissed: isTexts,
}

/** Without what somebody's hand or a broken disk may have left there: one such entry must not take the others along. */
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

/**
 * Applies one change to the list as it stands in the file: another engine or `quillmap add` may have changed it since
 * it was last read.
 */
export function changeRepos(change: (repos: string[]) => string[]): string[] {
  const state = changeState((before) => ({ ...before, repos: [...new Set(change(before.repos ?? []))] }))
  return state.repos ?? []
}

export const loadArchived = (): Record<string, ArchiveEntry> => loadState().archived ?? {}

/** Replaces the whole archive. */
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

/** Marks one risk of a change; without a mark, takes back the one it has. */
export function saveRiskMark(id: string, risk: string, mark?: RiskMark): void {
  changeEntry('riskMarks', id, (before) => {
    const { [risk]: _, ...others } = before ?? {}
    const marks: RiskMarks = mark ? { ...before, [risk]: mark } : others
    return Object.keys(marks).length > 0 ? marks : undefined
  })
}

/** The headlines of a change's risks that were no problem, oldest first. */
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
 * A worktree has another change: what was marked in the one before is put aside under both names, and taken up again should it
 * come back.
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

/** Forgets what was marked in changes that are gone and weren't looked at since `before`. */
export function forgetGone(isGone: (id: string) => boolean, before: number): void {
  changeState((state) => {
    const perChange = Object.keys(ENTRIES) as (keyof typeof ENTRIES)[]
    const gone = new Set(perChange.flatMap((key) => Object.keys(state[key] ?? {})).filter(isGone))
    const last = new Map(Array.from(gone, (id) => [id, lookedAt(state, id) ?? state.missed?.[id] ?? Date.now()]))
    const isOld = (id: string) => (last.get(id) ?? before) < before
    const kept = perChange.flatMap((key) =>
      state[key] ? [[key, Object.fromEntries(Object.entries(state[key]).filter(([id]) => !isOld(id)))]] : [],
    )
    const missed = Object.fromEntries([...last].filter(([id]) => !isOld(id)))
    return { ...state, ...Object.fromEntries(kept), missed }
  })
}

/** When the reviewer last viewed a file of a change, or put it away, as far as that is known. */
function lookedAt({ snapshots, archived }: WorkspaceState, id: string): number | undefined {
  const viewed = Object.entries(snapshots?.[id] ?? {}).flatMap(([path, at]) => (path.endsWith('\0at') ? +at : []))
  const times = [...viewed, archived?.[id]?.at ?? 0].filter((at) => at > 0)
  return times.length > 0 ? Math.max(...times) : undefined
}

/** Gives one change another entry, or none. */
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
  return changeJson<WorkspaceState>(file(), {}, (before) => change(soundState(before)), { indent: 2 })
}
