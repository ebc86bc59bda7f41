import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapNode } from '../../../common/records/map.ts'
import type { PanelTab } from '../../core/state/state.ts'
import { serviceOpsOn } from '../flow/analysis-index.ts'

export interface NodeTab {
  tab: PanelTab
  label: string
}

const CODE: NodeTab = { tab: 'code', label: 'Code' }
const FLOW: NodeTab = { tab: 'flow', label: 'Flow' }
const USAGES: NodeTab = { tab: 'usages', label: 'Usages' }
const SCHEMA: NodeTab = { tab: 'schema', label: 'Schema' }

export function panelTabs(node: MapNode): NodeTab[] {
  if (node.type === 'file') return [CODE, FLOW]
  if (node.type === 'entry') return [FLOW, CODE]
  return node.sinkKind === 'table' ? [USAGES, SCHEMA] : [USAGES]
}

/** Returns the tab that a node opens with. For a table that no code reads or writes, this is the schema. */
export function defaultTab(node: MapNode, analysis: Pick<Analysis, 'ops' | 'viaServices'>): PanelTab {
  const [first] = panelTabs(node)
  if (node.type !== 'sink' || node.sinkKind !== 'table') return first!.tab
  const isUsed =
    analysis.ops.some((op) => op.kind !== 'schema' && `sink:${op.target}` === node.id) ||
    serviceOpsOn(analysis, node.id).length > 0
  return isUsed ? 'usages' : 'schema'
}
