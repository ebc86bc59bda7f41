import type { LanguageId } from '../../common/records/profile.ts'
import type { Declared } from '../packs/contract.ts'

/** A field set on a loaded row that the same function later saves. */
export interface FieldWrite {
  /** The line that sets the field. */
  line: number
  /** The model class, as written. */
  model: string
  fn: string
}

export function fieldWrites(_content: string, _fns: readonly Declared[], _language: LanguageId): FieldWrite[] {
  return []
}
