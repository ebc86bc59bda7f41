import type { AgentRule, RuleMatch } from '../../common/records/atlas.ts'

/** One way of doing a thing, by the words that written rules have for it. */
export interface Named {
  kw: readonly string[]
}

/** The rules that name a variant, each whole and with its stance. */
export function rulesFor(_rules: readonly AgentRule[], _variant: Named, _concern: string): RuleMatch[] {
  return []
}

/** Those of them that direct its use, cut down to the sentences that do. */
export function matchRules(_rules: readonly AgentRule[], _variant: Named, _concern: string): RuleMatch[] {
  return []
}

/** How strongly a text directs the use of what the keywords name; 0 when it doesn't. */
export function ruleScore(_text: string, _keywords: readonly string[]): number {
  return 0
}
