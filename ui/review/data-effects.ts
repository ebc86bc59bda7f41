import type { Analysis } from '../../common/records/analysis.ts'
import type { Atlas } from '../../common/records/atlas.ts'

/** What a change does with its data. */
export interface DataEffects {
  writes: TableWrite[]
  reads: TableRead[]
  other: OtherEffect[]
}

export interface TableWrite {
  /** The table's node. */
  id: string
  table: string
  group: 'new' | 'changed' | 'gone'
  /** "p" is a gain, "m" a loss. */
  parts: { text: string; tone: 'p' | 'm' | '' }[]
  locs: { file: string; line: number }[]
}

export interface TableRead {
  id: string
  name: string
  /** Nothing reads it any more. */
  gone: boolean
}

export interface OtherEffect {
  id: string
  name: string
  verb: string
  /** The file that does it, as a short path. */
  by: string
}

/** With the atlas, only what the repository knows as a table counts as one. */
export function dataEffectsOfChange(_analysis: Analysis, _atlas: Atlas | null): DataEffects {
  return { writes: [], reads: [], other: [] }
}

/** "writes orders, customers" and the like, for the effects of these nodes, or of some of their edges. */
export function effectPhrases(
  _analysis: Analysis,
  _nodeIds: Iterable<string>,
  _edgeIndices?: ReadonlySet<number>,
): string[] {
  return []
}

/** The columns that the change gives a table; empty when it gives none. */
export function tableShapeLine(_analysis: Analysis, _table: string): string {
  return ''
}
