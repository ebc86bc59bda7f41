import type { EffectKind, LanguageId } from '../../common/records/profile.ts'
import type { ConfigOp, ConfigOps } from './config.ts'
import type { Run } from './run.ts'
import type { TableNames } from './tables.ts'

/** What one line does to the world outside the code. */
export interface LineEffect {
  kind: EffectKind
  /** As the rule made it: a table's name isn't a key yet. */
  target: string
  verb: string
  /** No SQL names the target: a table may be none. */
  guessed?: true
  /** Counts only for a table that is known. */
  weak?: true
}

/**
 * The op rules that fit a line, in their order, each with its match. A repository's own rule silences the built-in ones of
 * its kind; lines of more than 2,000 characters have none.
 */
export function rulesOn(
  _text: string,
  _ops: ConfigOps,
  _language: LanguageId,
): { rule: ConfigOp; match: RegExpExecArray }[] {
  return []
}

/** The effects of a line; the first rule to name a target wins. */
export function detectOps(_text: string, _ops: ConfigOps, _language: LanguageId): LineEffect[] {
  return []
}

/** Gives every reviewed file its functions and side effects; files that then turn out to reach tables get the layer "data". */
export function findEffects(_run: Run, _tables: TableNames): void {}
