import { effectFacts, isEarlierCode } from '../../../common/effect-kinds.ts'
import type { SinkNode } from '../../../common/records/map.ts'
import { addOnce } from '../../base/add-once.ts'
import { addNode, fileId, sinkId } from '../reading/map.ts'
import { opsOf, type Run } from '../reading/run.ts'
import { tableKey } from './tables.ts'

const SINK_SUB: Readonly<Record<SinkNode['sinkKind'], string | undefined>> = {
  table: 'table',
  file: 'file system',
  http: 'external service',
  event: 'event / queue',
  cache: 'cache',
  custom: 'custom',
}

/** Returns the node of a target such as "table:orders". Its default label is the part after the colon. */
export function sinkNode(target: string, label?: string): Omit<SinkNode, 'col'> {
  const colon = target.indexOf(':')
  const sinkKind = target.slice(0, colon)
  return {
    id: sinkId(target),
    type: 'sink',
    layer: 'sink',
    sinkKind,
    label: label ?? target.slice(colon + 1),
    sub: Object.hasOwn(SINK_SUB, sinkKind) ? SINK_SUB[sinkKind]! : sinkKind,
    status: 'context',
  }
}

/** Tools create these tables: `alembic_version`, `django_migrations`. */
const OF_MIGRATIONS = /migrations?$|version$/i

/** Adds the targets of the change's effects to the map. */
export function addSinks(run: Run): void {
  const ops = opsOf(run)
  const created = new Set(
    ops.filter(({ kind, verb }) => kind === 'schema' && verb.includes('CREATE')).map(({ target }) => target),
  )
  for (const op of ops) {
    const { kind, target, label, verb, change, file, fn } = op
    if (effectFacts(kind).reaches === 'setting') continue
    addNode(run, sinkNode(target, label))
    if (!run.nodes.has(fileId(file)) || isEarlierCode(op)) continue
    const sign = change === 'removed' ? '\u2212' : ''
    const edge = run.edges.addEdge({ from: fileId(file), to: sinkId(target), kind, label: sign + verb })
    if (fn) addOnce(edge.fns, fn)
  }
  const known = new Set(run.atlas?.tables.map(({ name }) => tableKey(name)))
  for (const node of run.nodes.values()) {
    if (node.type !== 'sink' || node.sinkKind !== 'table' || node.tables) continue
    const target = node.id.slice(sinkId('').length)
    if (created.has(target)) node.tableState = 'new'
    else if (known.size > 0 && !known.has(target.slice('table:'.length)) && !OF_MIGRATIONS.test(node.label))
      node.tableState = 'unknown'
  }
}
