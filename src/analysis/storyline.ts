import { effectFacts, isKnownEffect, type KnownEffect } from '../../common/effect-kinds.ts'
import { groupBy } from '../../common/group-by.ts'
import type { Storyline } from '../../common/records/analysis.ts'
import type { EffectOp, EntryPoint } from '../../common/records/findings.ts'
import type { FunctionRef, MapEdge } from '../../common/records/map.ts'
import { DATA, isTranslation } from '../packs/shared/project.ts'
import { entryId, fileId } from './reading/map.ts'
import type { ChangedFile } from './reading/run.ts'

type StoryEntry = EntryPoint & { calls: readonly FunctionRef[] }

export interface StoryInput {
  entries: readonly StoryEntry[]
  edges: Iterable<MapEdge>
  ops: readonly EffectOp[]
  files: readonly ChangedFile[]
  isGenerated(path: string): boolean
  /** Whether all changed lines of a file only connect code. */
  isWiring(file: ChangedFile): boolean
}

/** The weight of an effect that an entry point reaches. */
const ENDING: Record<KnownEffect, number> = {
  write: 3,
  schema: 3,
  read: 1,
  external: 3,
  file: 1,
  event: 2,
  cache: 1,
  env: 1,
}
const MOST_VISITED = 200
const MOST_CALLERS = 12

// A fixed locale keeps the order the same on every machine.
const byKey = new Intl.Collator('en').compare

/** Returns the best order for reading a change, and how important its files are. */
export function storyline(input: StoryInput): Storyline {
  const index = indexOf(input)
  const scored = input.entries.map((entry) => ({ key: entry.key, score: scoreOf(entry, index) }))
  scored.sort((a, b) => b.score - a.score || byKey(a.key, b.key))
  const answering = new Set(input.entries.flatMap(({ file, implFile }) => [file, implFile]))
  const tiers = input.files.map((file) => [file.path, tierOf(file, answering.has(file.path), input)] as const)
  return { entries: scored.map(({ key }) => key), tiers: Object.fromEntries(tiers) }
}

type Index = ReturnType<typeof indexOf>

function indexOf({ entries, edges, ops, files }: StoryInput) {
  const all = [...edges]
  return {
    files: new Map(files.map((file) => [file.path, file])),
    nodes: new Set(files.map(({ path }) => fileId(path))),
    ops: groupBy(ops, ({ file }) => file),
    /** The lines of the entry points in each file, in order. */
    entries: new Map(
      Array.from(
        groupBy(entries, ({ file }) => file),
        ([file, own]) => [file, own.map(({ line }) => line).sort((a, b) => a - b)] as const,
      ),
    ),
    /** Edges between files, by source. */
    from: groupBy(
      all.filter(({ from, to }) => from !== to && to.startsWith(fileId(''))),
      ({ from }) => from,
    ),
    to: groupBy(all, ({ to }) => to),
  }
}

function scoreOf(entry: StoryEntry, index: Index): number {
  const { files, ops } = reachOf(entry, index)
  const touched = [...files].flatMap((path) => index.files.get(path) ?? [])
  const lines = touched.reduce((sum, { added, removed }) => sum + added + removed, 0)
  const endings = new Map(ops.map(({ kind, target, verb }) => [`${kind}\0${target}\0${verb}`, { kind, verb }]))
  const weight = [...endings.values()].reduce(
    (sum, { kind, verb }) => sum + (isKnownEffect(kind) ? ENDING[kind] : 1) + (verb.includes('CREATE') ? 1 : 0),
    0,
  )
  const callers = (index.to.get(entryId(entry.key)) ?? []).reduce(
    (sum, { from }) => sum + (index.nodes.has(from) ? 3 : 2),
    0,
  )
  return (
    changeWeight(entry.change) +
    2 * touched.length +
    weight +
    Math.min(callers, MOST_CALLERS) +
    2 * Math.log2(1 + lines)
  )
}

function changeWeight(change: EntryPoint['change']): number {
  if (change === 'added') return 30
  return change.startsWith('behaviour changed') ? 16 : 20
}

/** Returns what an entry point reaches: function by function if the calls are known, and otherwise whole files. */
function reachOf(entry: StoryEntry, index: Index): { files: Set<string>; ops: EffectOp[] } {
  const files = new Set([entry.file])
  const ops = ownOps(entry, index)
  const queue: { file: string; fn?: string }[] = [...entry.calls]
  if (queue.length === 0) {
    for (const path of new Set([entry.file, entry.implFile ?? entry.file]))
      for (const { to } of index.from.get(fileId(path)) ?? []) queue.push({ file: pathOf(to) })
  }
  const visited = new Set<string>()
  for (const { file, fn } of queue) {
    const pair = JSON.stringify([file, fn])
    if (visited.has(pair)) continue
    if (visited.size === MOST_VISITED) break
    visited.add(pair)
    files.add(file)
    ops.push(...(index.ops.get(file) ?? []).filter((op) => fn === undefined || op.fn === fn))
    if (fn !== undefined)
      for (const called of index.files.get(file)?.callPairs?.local.get(fn) ?? []) queue.push({ file, fn: called })
    for (const { to, calls } of index.from.get(fileId(file)) ?? []) {
      if (!calls) queue.push({ file: pathOf(to) })
      for (const call of calls ?? [])
        if (fn === undefined || call.from === fn) queue.push({ file: pathOf(to), fn: call.to })
    }
  }
  return { files, ops }
}

/** Returns the effects between this entry point and the next one in the same file. */
function ownOps({ file, line }: StoryEntry, index: Index): EffectOp[] {
  const end = index.entries.get(file)?.find((other) => other > line) ?? Number.POSITIVE_INFINITY
  return (index.ops.get(file) ?? []).filter((op) => op.line >= line && op.line < end)
}

const pathOf = (node: string): string => node.slice(fileId('').length)

function tierOf(file: ChangedFile, answers: boolean, input: StoryInput): Storyline['tiers'][string] {
  const { path, layer, ops } = file
  if (layer === 'test') return 'test'
  const isData = DATA.test(path) || isTranslation(path)
  if (input.isGenerated(path) || layer === 'config' || isData || input.isWiring(file)) return 'plumbing'
  const acts = ops.some(({ kind }) => effectFacts(kind).reaches !== 'setting' && kind !== 'schema')
  return answers || acts || ['entry', 'service', 'ui'].includes(layer) ? 'core' : 'supporting'
}
