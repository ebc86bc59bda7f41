import type { RiskMark } from '../../common/records/risks.ts'
import type { ArchiveEntry } from '../../common/records/work.ts'
import { home } from '../base/home.ts'
import { changeJson, readJson } from '../base/json-file.ts'

/** `workspace.json`: the watched repositories, and the reviewer's own marks by session id. */
export interface WorkspaceState {
  /** Main checkouts. */
  repos?: string[]
  archived?: Record<string, ArchiveEntry>
  /** File path to the page's hash of what was viewed. */
  viewed?: Record<string, Record<string, string>>
  /** File path to the SHA-1 of the copy kept when it was viewed; under the path, a NUL and "at" the time as text. */
  snapshots?: Record<string, Record<string, string>>
  riskMarks?: Record<string, Record<string, RiskMark>>
  /** Headlines of risks that were no problem, oldest first. */
  notAProblem?: Record<string, string[]>
  /** Keys of issues. */
  dismissed?: Record<string, string[]>
}

const file = () => home('workspace.json')

/** The whole state as it stands in the file; never change it. */
export const loadConfig = (): WorkspaceState => readJson<WorkspaceState>(file(), {})

export const loadRepos = (): string[] => loadConfig().repos ?? []

/**
 * Applies one change to the list as it stands in the file: another engine or `quillmap add` may have changed it since
 * it was last read.
 */
export function changeRepos(change: (repos: string[]) => string[]): string[] {
  const state = changeJson<WorkspaceState>(
    file(),
    {},
    (before) => ({ ...before, repos: [...new Set(change(before.repos ?? []))] }),
    { indent: 2 },
  )
  return state.repos ?? []
}
