import type { Impact, ImpactedFile } from '../../common/records/findings.ts'
import type { ChangedFile, Run } from './run.ts'

/** What became of a changed file's names: edited inside, gone, or called with other parameters. */
export type ChangedSymbols = ReadonlyMap<string, Impact['symbols'][number]['why']>

/** Tells the paths that the repository's code generators write, by their configuration. */
export function generatedOutputs(_run: Run): (path: string) => boolean {
  return () => false
}

/** The unchanged files that import a changed one, those that may break first; draws some of them. */
export function findImpacted(_run: Run, _isGenerated: (path: string) => boolean): ImpactedFile[] {
  return []
}

export function changedSymbols(
  _file: Pick<ChangedFile, 'path' | 'hunks'>,
  _before: string,
  _after: string,
): ChangedSymbols {
  return new Map()
}

/** What a change to the file `uses` means for an importer, by the importer's text. */
export function impactOf(_importer: string, uses: string, _symbols: ChangedSymbols): Impact {
  return { kind: 'unaffected', uses, symbols: [] }
}
