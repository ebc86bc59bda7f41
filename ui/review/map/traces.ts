import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode, MapEdge, MapNode } from '../../../common/records/map.ts'
import { changeIndex } from '../../core/change-index.ts'
import { analysisIndex } from '../analysis-index.ts'
import { EdgeSet } from './edge-set.ts'

/** The routes that start at an entry point. */
export interface Trace {
  nodes: ReadonlySet<string>
  edges: EdgeSet
}

/**
 * Which functions of a node the routes come by. "handler" is the file that an entry point leads to: of it counts only
 * what the entry point itself calls.
 */
type Scope = 'all' | 'handler' | ReadonlySet<string>

/** Follows an entry point down to its effects, from function to function where their calls are known. */
export function traceEntry(analysis: Analysis, entry: EntryNode): Trace {
  const { nodes } = changeIndex(analysis)
  const { edgesFrom } = analysisIndex(analysis)
  const scopes = new Map<string, Scope>([[entry.id, 'all']])
  const reached = new Set([entry.id])
  const edges = new EdgeSet(analysis.edges.length)
  const open = [entry.id]
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    const scope = withLocalCalls(nodes.get(id)!, scopes.get(id)!)
    for (const at of edgesFrom.get(id) ?? []) {
      const edge = analysis.edges[at]!
      const target = nodes.get(edge.to)
      const next = target && scopeBeyond(entry, scope, edge, target)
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

/** The functions of a scope with all that they call in their own file. */
function withLocalCalls(node: MapNode, scope: Scope): Scope {
  const localCalls = node.type === 'file' && node.localCalls
  if (typeof scope === 'string' || !localCalls) return scope
  const wide = new Set(scope)
  // What is added here comes by as well.
  for (const fn of wide) if (Object.hasOwn(localCalls, fn)) for (const called of localCalls[fn]!) wide.add(called)
  return wide
}

/** What of an edge's target the functions of a scope come by; undefined when they don't take this edge. */
function scopeBeyond(entry: EntryNode, scope: Scope, edge: MapEdge, target: MapNode): Scope | undefined {
  const { calls, fns } = edge
  if (edge.from === entry.id && target.type === 'file' && entry.calls.length > 0) return 'handler'
  if (scope === 'handler') {
    if (target.type === 'sink') return fns.length > 0 ? undefined : 'all'
    const called = entry.calls.filter((call) => call.file === target.file).map((call) => call.fn)
    return target.type === 'file' && called.length === 0 ? undefined : new Set(called)
  }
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

/** The scope that a node has now; undefined when the new one tells nothing new. */
function joined(before: Scope | undefined, next: Scope): Scope | undefined {
  if (!before) return next
  if (typeof before === 'string') return undefined
  if (typeof next === 'string') return 'all'
  const both = new Set([...before, ...next])
  return both.size > before.size ? both : undefined
}
