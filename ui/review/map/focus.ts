import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode } from '../../../common/records/map.ts'
import type { RouteGraph } from '../../core/review-port.ts'

/** The routes that start at each entry point, by its id. Worked out once for an analysis. */
export function entryTraces(_analysis: Analysis): ReadonlyMap<string, RouteGraph> {
  return new Map()
}

/** The entry points whose routes come by a node. */
export function entriesReaching(_analysis: Analysis, _id: string): EntryNode[] {
  return []
}

/** What lights up while these nodes are selected in turn; null for none. */
export function pathFocus(_analysis: Analysis, _ids: readonly string[]): RouteGraph | null {
  return null
}
