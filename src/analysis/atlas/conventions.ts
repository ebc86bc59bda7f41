import type { AgentRule, Convention } from '../../../common/records/atlas.ts'
import type { ConfigConcern } from '../config.ts'

/** How the code of a commit goes about each concern, with the written rules about it. */
export function conventionsOf(
  _repo: string,
  _commit: string,
  _concerns: readonly ConfigConcern[],
  _rules: readonly AgentRule[],
): Convention[] {
  return []
}
