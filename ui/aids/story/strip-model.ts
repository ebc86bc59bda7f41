import type { MapNode } from '../../../common/records/map.ts'
import type { FileGroup } from '../../core/state/review-state.ts'
import type { Issue } from '../../review/issues/issue.ts'
import { changeStripModel } from './strip-change.ts'
import { fileStripModel } from './strip-file.ts'
import { entryStripModel, groupStripModel, issueStripModel, sinkStripModel } from './strip-nodes.ts'
import type { StripFacts, StripModel } from './strip-record.ts'

/** The selection in the open change. The first member that is set counts. */
export interface Chosen {
  issue?: Issue
  group: FileGroup | null
  node?: MapNode
}

export function stripModel(facts: StripFacts, { issue, group, node }: Chosen): StripModel {
  if (issue) return issueStripModel(issue)
  if (group) return groupStripModel(group)
  if (node?.type === 'file') return fileStripModel(facts, node)
  if (node?.type === 'entry') return entryStripModel(facts, node)
  return node ? sinkStripModel(facts, node) : changeStripModel(facts)
}
