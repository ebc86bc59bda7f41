interface EffectFacts {
  /** "calls": calls another service, with unknown effects. */
  does: 'reads' | 'changes' | 'calls'
  /** Settings aren't shown on the map. */
  reaches: 'table' | 'setting' | 'other'
}

/** The built-in kinds of effects. On the map, those without a style in `map.css` look like function calls. */
export const EFFECT_KINDS = {
  write: { does: 'changes', reaches: 'table' },
  schema: { does: 'changes', reaches: 'table' },
  read: { does: 'reads', reaches: 'table' },
  external: { does: 'calls', reaches: 'other' },
  file: { does: 'changes', reaches: 'other' },
  event: { does: 'changes', reaches: 'other' },
  cache: { does: 'changes', reaches: 'other' },
  env: { does: 'reads', reaches: 'setting' },
} as const satisfies Record<string, EffectFacts>

export type KnownEffect = keyof typeof EFFECT_KINDS

/** Whether a kind is built in. Profiles can add their own kinds, which are treated like "external". */
export const isKnownEffect = (kind: string): kind is KnownEffect => Object.hasOwn(EFFECT_KINDS, kind)

export const effectFacts = (kind: string): EffectFacts => EFFECT_KINDS[isKnownEffect(kind) ? kind : 'external']

/** Whether effects of this kind change a table's rows or schema. */
export function changesTable(kind: string): boolean {
  const { does, reaches } = effectFacts(kind)
  return does === 'changes' && reaches === 'table'
}

/** Whether it stands for the earlier code of an edited effect. Another one stands for the new code. */
export const isEarlierCode = ({ change, isEdited }: { change: string; isEdited?: true }): boolean =>
  change === 'removed' && isEdited === true
