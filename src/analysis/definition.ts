import type { DefinitionHit } from '../../common/records/analysis.ts'
import type { FileList } from '../packs/contract.ts'

/** Where a reader stands who asks for a definition. */
export interface DefinitionRequest {
  file: string
  name?: string
  /** The line on which the name stands. */
  text?: string
  /** A module specifier to open in place of a name. */
  module?: string
}

/** Where a name seen in a worktree is defined; null when nobody knows. */
export function findDefinition(_repo: string, _request: DefinitionRequest): DefinitionHit | null {
  return null
}

/** The files of a worktree that git knows, up to 30 seconds old. */
export function workingFiles(_repo: string): FileList {
  return new Set()
}
