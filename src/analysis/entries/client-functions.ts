import type { EntryPoint } from '../../../common/records/findings.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { uiKind } from '../reading/map.ts'
import { layerOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { MARKUP } from '../text/source-files.ts'
import { type ClientCalls, type ClientFunction, clientCalls } from './client-calls.ts'
import type { EntryUse } from './file-uses.ts'

/** A screen that requests a route through functions of other files. */
export interface IndirectUse extends EntryUse {
  path: string
}

const MOST_LEVELS = 4
const MOST_FUNCTIONS = 100

/**
 * Returns the screens that call a route through functions of other files, such as `getOrders` in `api/orders.ts`, or
 * through hooks and stores that call these; real screens first. `files` are those that may request a route themselves.
 */
export function indirectUses(
  run: Run,
  entries: readonly EntryPoint[],
  files: readonly string[],
  usesIn: (path: string) => readonly EntryUse[],
): IndirectUse[] {
  const seeFiles = run.findings.source('clients', () => files.join('\0'))
  const layerAt = run.findings.source('layer', (path) => layerOf(run, path))
  const calls = clientCalls(run)
  const found = run.findings.keep('indirect uses', () => {
    seeFiles('')
    const uses = followFunctions(files, usesIn, layerAt, calls)
    // The same entry points are other objects in the next run.
    return uses.map(({ entry, ...use }) => ({ nth: entries.indexOf(entry), ...use }))
  })
  return found.map(({ nth, ...use }) => ({ entry: entries[nth]!, ...use }))
}

function followFunctions(
  files: readonly string[],
  usesIn: (path: string) => readonly EntryUse[],
  layerAt: (path: string) => Layer,
  { functionsAround, callsOf }: ClientCalls,
): IndirectUse[] {
  // Screens call hooks and stores in turn.
  const isLast = (path: string) => layerAt(path) === 'ui' && MARKUP.test(path) && uiKind(path) !== 'hook'
  const found: IndirectUse[] = []
  const entriesOf = new Map<string, Set<EntryPoint>>()
  let next = new Map<string, ClientFunction>()
  const add = (fn: ClientFunction, entries: Iterable<EntryPoint>) => {
    const key = keyOf(fn)
    const known = entriesOf.get(key) ?? new Set()
    if (known.size === 0 && entriesOf.size >= MOST_FUNCTIONS) return
    const before = known.size
    for (const entry of entries) known.add(entry)
    entriesOf.set(key, known)
    if (known.size > before) next.set(key, fn)
  }
  for (const path of files) {
    if (isLast(path)) continue
    for (const { entry, lines, inherited = [] } of usesIn(path)) {
      const functions = [...inherited, ...lines.flatMap((line) => functionsAround(path, line))]
      for (const fn of functions) add({ ...fn, file: path }, [entry])
    }
  }
  for (let level = 0; level < MOST_LEVELS && next.size > 0; level++) {
    const functions = [...next.values()]
    next = new Map()
    for (const { path, line, fn, method } of callsOf(functions)) {
      const asked = ({ api, root }: EntryPoint) =>
        !method || api !== 'http' || root === 'ALL' || root.split('/').includes(method)
      const entries = [...entriesOf.get(keyOf(fn))!].filter(asked)
      if (entries.length === 0) continue
      if (layerAt(path) === 'ui') for (const entry of entries) found.push({ path, entry, lines: [line] })
      if (!isLast(path)) for (const around of functionsAround(path, line)) add({ ...around, file: path }, entries)
    }
  }
  return [...found.filter(({ path }) => isLast(path)), ...found.filter(({ path }) => !isLast(path))]
}

const keyOf = ({ file, owner = '', name }: ClientFunction): string => [file, owner, name].join('\0')
