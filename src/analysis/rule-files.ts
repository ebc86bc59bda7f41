import type { AgentRule } from '../../common/records/atlas.ts'

/** The files in which teams write rules for agents. */
export const RULE_FILES =
  /^(AGENTS\.md|CLAUDE\.md|\.cursorrules|\.github\/copilot-instructions\.md|\.cursor\/rules\/.+\.mdc?|docs\/(conventions|architecture)\.md|CONTRIBUTING\.md)$|(^|\/)AGENTS\.md$/i

/** What the rule files among the paths hold: rules, and the values of their `quillmap` blocks, which may be anything. */
export function rulesOf(
  _paths: readonly string[],
  _read: (path: string) => string,
): { rules: AgentRule[]; blocks: unknown[] } {
  return { rules: [], blocks: [] }
}
