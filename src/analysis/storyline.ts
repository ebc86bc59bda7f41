import type { Storyline } from '../../common/records/analysis.ts'
import type { EffectOp, EntryPoint } from '../../common/records/findings.ts'
import type { FunctionRef, MapEdge } from '../../common/records/map.ts'
import type { ChangedFile } from './run.ts'

export interface StoryInput {
  entries: readonly (EntryPoint & { calls: readonly FunctionRef[] })[]
  edges: Iterable<MapEdge>
  ops: readonly EffectOp[]
  files: readonly ChangedFile[]
  isGenerated(path: string): boolean
  /** Whether a changed line only ties code together. */
  isWiring(path: string, line: string): boolean
}

/** In which order a change reads best, and which of its files matter most. */
export function storyline({ files }: StoryInput): Storyline {
  return { entries: [], tiers: Object.fromEntries(files.map(({ path }) => [path, 'supporting' as const])) }
}
