import { COLUMN } from '../../../common/map-columns.ts'
import type { Analysis, AnalysisFile } from '../../../common/records/analysis.ts'
import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { COLUMNS, sampleChange } from '../../../test/support/page/sample-change.ts'

const LAYERS: Layer[] = ['ui', 'entry', 'service', 'service', 'data']
export const list = <T>(length: number, make: (at: number) => T): T[] => Array.from({ length }, (_, at) => make(at))

/** Returns a change of 500 files with 100 new lines each, which has a map of 1,500 boxes. */
export function largeChange(): Analysis {
  const lines = list(100, (at) => ({ t: '+' as const, text: `  const value${at} = await load(${at})`, newNo: at + 1 }))
  const hunks = [{ header: '@@ -0,0 +1,100 @@', oldStart: 0, newStart: 1, lines }]
  const files = list(500, (at): AnalysisFile => {
    const path = `src/area-${at % 25}/module-${at}.ts`
    return { path, status: at % 3 ? 'modified' : 'added', layer: LAYERS[at % 5]!, added: 100, removed: 0, hunks }
  })
  const nodes: MapNode[] = [
    ...files.map(({ path: file, layer, status }): MapNode => {
      const label = file.slice(file.lastIndexOf('/') + 1)
      return { id: `file:${file}`, type: 'file', file, label, sub: '', layer, status, col: COLUMNS[layer]!, added: 100 }
    }),
    ...list(300, (at): MapNode => {
      const base = {
        id: `op:do${at}`,
        type: 'entry',
        layer: 'entry',
        label: `do${at}`,
        sub: '',
        col: COLUMN.entries,
      } as const
      return { ...base, root: 'Mutation', file: 'schema.graphql', line: at + 1, status: 'added', calls: [] }
    }),
    ...list(500, (at): MapNode => {
      const base = {
        id: `file:src/near/n${at}.ts`,
        type: 'file',
        label: `n${at}.ts`,
        sub: '',
        col: at % 2 ? COLUMN.services : COLUMN.ui,
      } as const
      return { ...base, layer: at % 2 ? 'service' : 'ui', file: `src/near/n${at}.ts`, status: 'context' }
    }),
    ...list(200, (at): MapNode => {
      const base = {
        id: `sink:table:t${at}`,
        type: 'sink',
        layer: 'sink',
        label: `table_${at}`,
        sub: '',
        col: COLUMN.effects,
      } as const
      return { ...base, sinkKind: 'table', status: 'context' }
    }),
  ]
  return { ...sampleChange(), files, nodes, edges: edgesAmong(files), ops: [] }
}

/** Connects each caller to a few boxes of the next layer. */
function edgesAmong(files: readonly AnalysisFile[]): MapEdge[] {
  const idsOf = (layer: Layer) => files.filter((file) => file.layer === layer).map((file) => `file:${file.path}`)
  const [screens, handlers, services, data] = [idsOf('ui'), idsOf('entry'), idsOf('service'), idsOf('data')]
  const entries = list(300, (at) => `op:do${at}`)
  const tables = list(200, (at) => `sink:table:t${at}`)
  const lead = (from: readonly string[], to: readonly string[], each: number, kind: MapEdge['kind'] = 'call') =>
    from.flatMap((id, at) =>
      list(each, (n): MapEdge => ({ from: id, to: to[(at * 3 + n * 17) % to.length]!, kind, fns: [] })),
    )
  return [
    ...lead(screens, entries, 3),
    ...lead(entries, handlers, 1),
    ...lead(handlers, services, 4),
    ...lead(services, data, 3),
    ...lead(data, tables, 2, 'write'),
    ...files.map(
      ({ path }, at): MapEdge => ({ from: `file:src/near/n${at}.ts`, to: `file:${path}`, kind: 'call', fns: [] }),
    ),
  ]
}
