import type { MapNode, SinkNode } from '../../common/records/map.ts'
import { type Run, sinkId } from './run.ts'

const SINK_SUB: Readonly<Record<string, string>> = {
  table: 'table',
  file: 'file system',
  http: 'external service',
  event: 'event / queue',
  cache: 'cache',
  custom: 'custom',
}

/** The node of an effect's target, named by its label or else by what follows the kind word. */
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

/** Puts what the change's effects reach on the map. */
export function addSinks(_run: Run): void {}

/** Gives every node its column. */
export function setColumns(_run: Run, _routeFiles: ReadonlySet<string>): void {}

/** Tells file nodes of one name apart by their folders. */
export function tellApart(_nodes: Iterable<MapNode>): void {}

/** The nodes with the entry points among them in the order of their keys. */
export function inStoryOrder(list: readonly MapNode[], _order: readonly string[]): MapNode[] {
  return [...list]
}
