import type { Analysis } from '../../common/records/analysis.ts'
import type { MapNode } from '../../common/records/map.ts'
import { type Html, html } from '../kit/html.ts'

/** One count of the Reaches strip, with the nodes behind it. */
export interface ReachCount {
  key: 'ops' | 'effects' | 'reads' | 'callers'
  label: string
  title: string
  groups: ReachGroup[]
}

export interface ReachGroup {
  name: string
  items: ReachItem[]
}

export interface ReachItem {
  id: string
  label: string
  sub?: string
  /** Shown faint. */
  dim?: boolean
}

/** What a node has to do with the rest; with `changedOnly`, without unchanged callers. */
export function reachesGroups(_analysis: Analysis, _node: MapNode, _options: { changedOnly: boolean }): ReachCount[] {
  return []
}

/** The strip above the code, with the list of the count that is open. */
export function reachesStripHtml(
  _counts: readonly ReachCount[],
  _options: { open: string | null; canComment: boolean },
): Html {
  return html``
}
