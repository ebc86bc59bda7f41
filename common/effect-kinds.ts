interface EffectFacts {
  /** What it does there. A call of another service may do anything. */
  does: 'reads' | 'changes' | 'calls'
  /** What it reaches: a table, a setting, which has no box on the map, or something else outside the code. */
  reaches: 'table' | 'setting' | 'other'
}

/** The kinds of effects that Quillo finds by itself. On the map, one that `map.css` doesn't name looks like a call. */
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

/** A profile may add kinds of its own, of which no more is known than of a call. */
export const isKnownEffect = (kind: string): kind is KnownEffect => Object.hasOwn(EFFECT_KINDS, kind)

export const effectFacts = (kind: string): EffectFacts => EFFECT_KINDS[isKnownEffect(kind) ? kind : 'external']

/** Whether effects of this kind change a table: its rows or its schema. */
export function changesTable(kind: string): boolean {
  const { does, reaches } = effectFacts(kind)
  return does === 'changes' && reaches === 'table'
}
