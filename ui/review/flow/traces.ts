import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode, MapEdge, MapNode } from '../../../common/records/map.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { edgesOut } from './analysis-index.ts'
import { EdgeSet } from './edge-set.ts'
import { type OwnCode, ownCode } from './own-code.ts'

export interface Trace {
  nodes: ReadonlySet<string>
  edges: EdgeSet
}

/**
 * The functions of a node that the routes include. In the file that an entry point leads to, this is the entry point's
 * own code.
 */
type Scope = 'all' | OwnCode | ReadonlySet<string>

/** Follows an entry point down to its effects, function by function where the calls are known. */
export function traceEntry(analysis: Analysis, entry: EntryNode): Trace {
  const nodes = nodesById(analysis)
  const edgesFrom = edgesOut(analysis)
  const scopes = new Map<string, Scope>([[entry.id, 'all']])
  const reached = new Set([entry.id])
  const edges = new EdgeSet(analysis.edges.length)
  const open = [entry.id]
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    const scope = withLocalCalls(nodes.get(id)!, scopes.get(id)!)
    for (const at of edgesFrom.get(id) ?? []) {
      const edge = analysis.edges[at]!
      const target = nodes.get(edge.to)
      if (!target) continue
      const leads = id === entry.id && target.type === 'file'
      const next = leads ? (ownCode(analysis, entry, target) ?? 'all') : scopeBeyond(entry, scope, edge, target)
      if (!next) continue
      edges.add(at)
      reached.add(target.id)
      if (target.type === 'sink') continue
      const wider = joined(scopes.get(target.id), next)
      if (!wider) continue
      scopes.set(target.id, wider)
      open.push(target.id)
    }
  }
  return { nodes: reached, edges }
}

/** Adds the functions that a scope calls in its own file. */
function withLocalCalls(node: MapNode, scope: Scope): Scope {
  const localCalls = node.type === 'file' && node.localCalls
  if (scope === 'all' || !localCalls) return scope
  if ('fns' in scope) return { ...scope, fns: withCalled(scope.fns, localCalls) }
  return withCalled(scope, localCalls)
}

function withCalled(fns: ReadonlySet<string>, localCalls: Record<string, string[]>): ReadonlySet<string> {
  const wide = new Set(fns)
  // The loop also visits the functions that it adds.
  for (const fn of wide) if (Object.hasOwn(localCalls, fn)) for (const called of localCalls[fn]!) wide.add(called)
  return wide
}

/** Returns the functions of an edge's target that a scope calls. Undefined if the scope doesn't use this edge. */
function scopeBeyond(entry: EntryNode, scope: Scope, edge: MapEdge, target: MapNode): Scope | undefined {
  const { calls, fns } = edge
  if (scope !== 'all' && 'fns' in scope) return scopeBeyondHandler(entry, scope, edge, target)
  const isIn = (fn: string | null) => scope === 'all' || fn === null || scope.has(fn)
  if (target.type === 'sink') return fns.length === 0 || fns.some(isIn) ? 'all' : undefined
  if (calls) {
    const taken = calls.filter((call) => isIn(call.from)).map((call) => call.to)
    if (scope !== 'all' && taken.length === 0) return undefined
    const known = target.type === 'file' && taken.length > 0 && taken.every((fn) => target.fnNames?.includes(fn))
    return known ? new Set(taken) : 'all'
  }
  return scope !== 'all' && fns.length > 0 ? new Set(fns) : 'all'
}

function scopeBeyondHandler(entry: EntryNode, own: OwnCode, edge: MapEdge, target: MapNode): Scope | undefined {
  if (target.type === 'sink') {
    const has = edge.fns.length > 0 ? edge.fns.some((fn) => own.fns.has(fn)) : own.hasInline(edge)
    return has ? 'all' : undefined
  }
  const called = new Set([
    ...entry.calls.flatMap((call) => (target.type === 'file' && call.file === target.file ? call.fn : [])),
    ...(edge.calls ?? []).flatMap(({ from, to }) => (from !== null && own.fns.has(from) ? to : [])),
  ])
  return target.type === 'file' && called.size === 0 ? undefined : called
}

/** Merges two scopes of a node. Undefined if the second one adds nothing. */
function joined(before: Scope | undefined, next: Scope): Scope | undefined {
  if (!before) return next
  if (before === 'all' || 'fns' in before) return undefined
  if (next === 'all' || 'fns' in next) return 'all'
  const both = new Set([...before, ...next])
  return both.size > before.size ? both : undefined
}
