import type { Atlas, AtlasTable } from '../../../common/records/atlas.ts'
import type { AnalysisConfig } from '../config.ts'

/** Adds to the tables who reads and writes them, and gives the other effects and the layers of the code. */
export function usageOf(
  _paths: readonly string[],
  _tables: readonly AtlasTable[],
  _config: AnalysisConfig,
  _read: (path: string) => string,
): Pick<Atlas, 'effects' | 'layers'> {
  return { effects: [], layers: [] }
}
