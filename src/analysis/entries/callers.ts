import type { EntryPoint } from '../../../common/records/findings.ts'
import { keeping } from '../../base/once.ts'
import { addNode, entryId, fileId, fileLabel, operationWord } from '../reading/map.ts'
import { layerOf, roleOf, uiKind } from '../reading/roles.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { isSource, READER_GLOBS } from '../text/source-files.ts'
import { entryDefsOf } from './definitions.ts'
import type { Entries } from './entries.ts'
import {
  askedParts,
  asksElsewhere,
  clientOf,
  fixedParts,
  mostSpecific,
  namingLines,
  requests,
  routerKeys,
  routersIn,
  routersWithin,
  uiUses,
} from './entry-uses.ts'

const SCREEN_GLOBS = [...READER_GLOBS, '*.vue', '*.svelte']
const SHORTEST_WORD = 4
const MOST_WORDS = 40
const MOST_CANDIDATES = 300
const MOST_SCREENS = 8
const MOST_SCREENS_EACH = 3

/** Adds the entry points to the map, with the files that handle them. */
export function addEntries(run: Run, entries: Entries): void {
  for (const entry of entries.list) {
    const { key, api, root, field, file, line, change } = entry
    const calls = [...(entries.calls.get(key) ?? [])]
    const look = { type: 'entry', layer: 'entry', label: field, sub: root } as const
    addNode(run, { id: entryId(key), ...look, ...(api && { api }), root, file, line, status: change, calls })
    const path = answeringFile(entry, entries)
    if (!path) continue
    addNode(run, { id: fileId(path), type: 'file', layer: 'entry', ...fileLabel(path), file: path, status: 'context' })
    run.edges.addEdge({ from: entryId(key), to: fileId(path), kind: 'call', label: operationWord(entry) })
  }
}

const RESOLVER = /(?:^|\/)resolvers?\/(?!.*\.(?:graphql|gql)$)/

const answeringFile = ({ key, implFile, file }: EntryPoint, { implFiles }: Entries): string | undefined =>
  implFile ?? implFiles.get(key) ?? (RESOLVER.test(file) ? file : undefined)

/**
 * Links the entry points to the changed files and unchanged screens that call them. Requests to the application's own
 * routes no longer count as external effects.
 */
export function addCallers(run: Run, entries: Entries, isGenerated: (path: string) => boolean): void {
  if (entries.list.length === 0) return
  const usesIn = entryUses(run, entries)
  for (const file of run.reviewed) {
    if (!file.content) continue
    if (file.layer === 'ui') for (const { entry } of usesIn(file.path, 'screen')) link(run, file.path, entry)
    else if (isSource(file.path)) addClient(run, file, usesIn(file.path, 'client'))
  }
  addUnchangedScreens(run, entries.list, usesIn, isGenerated)
}

/** An entry point that a file calls, with the numbers of the calling lines. */
interface EntryUse {
  entry: EntryPoint
  lines: readonly number[]
}

/** Returns the entry points that a file uses. Only screens can use other ones than HTTP routes. */
type EntryUses = (path: string, kind: 'screen' | 'client') => readonly EntryUse[]

function entryUses(run: Run, { list, implFiles }: Entries): EntryUses {
  const { findings } = run
  const parts = list.map(({ api, field }) => (api === 'http' ? askedParts(field) : []))
  const answers = (path: string, { file, key }: EntryPoint) => file === path || implFiles.get(key) === path
  const seeEntries = findings.source('entry points', () =>
    JSON.stringify(list.map(({ api, root, field, file }) => [api, root, field, file])),
  )
  const seeOwn = findings.source('own entry points', (path) =>
    list.flatMap((entry, nth) => (answers(path, entry) ? nth : [])).join(),
  )
  const routersOf = findings.source('routers', (path) => routersFor(run, path).join())
  return (path, kind) => {
    const found = findings.keep(`entry points in ${kind} ${path}`, () => {
      seeEntries('')
      if (kind === 'client') seeOwn(path)
      const client = clientOf(run.textOf(path))
      const isUsed = (entry: EntryPoint) =>
        kind === 'screen'
          ? uiUses(client, entry)
          : entry.api === 'http' && !answers(path, entry) && requests(client.withoutImports, entry.field)
      // Cached, because many routes have the same parts.
      const holds = keeping((part) => client.withoutImports.includes(part))
      const mayBeUsed = list.filter((_, nth) => parts[nth]!.every(holds))
      const used = mostSpecific(mayBeUsed.filter(isUsed), client.withoutImports)
      const text = client.text.split('\n')
      // `app.get('/orders', list)` declares a route of another server. The path may be on the next line.
      const declared = new Set(run.known(path, entryDefsOf).map(({ line }) => line))
      const declares = (line: number) =>
        declared.has(line) || (declared.has(line - 1) && /\(\s*$/.test(text[line - 2] ?? ''))
      const isMeant = (entry: EntryPoint) => {
        const routers = entry.api === 'rpc' ? routersOf(entry.file).split(',').filter(Boolean) : []
        return (line: number) => !declares(line) && !asksElsewhere(text, line, entry, routers)
      }
      return used.flatMap((entry) => {
        const named = namingLines(client, entry)
        const lines = named.filter(isMeant(entry))
        return named.length > 0 && lines.length === 0 ? [] : { nth: list.indexOf(entry), lines }
      })
    })
    return found.map(({ nth, lines }) => ({ entry: list[nth]!, lines }))
  }
}

/** Returns the names by which clients access the RPC routers of a file; empty if no other file mounts them. */
function routersFor(run: Run, path: string): string[] {
  const text = run.textOf(path)
  const routers = routersIn(text)
  const keys = mayHold(run, { patterns: routers, as: 'words', globs: READER_GLOBS }).flatMap((file) =>
    routers.length > 0 && file !== path ? routerKeys(run.textOf(file), routers) : [],
  )
  return keys.length > 0 ? [...keys, ...routersWithin(text)] : []
}

function addClient(run: Run, file: ChangedFile, uses: readonly EntryUse[]): void {
  for (const { entry, lines } of uses) {
    link(run, file.path, entry, lines)
    file.ops = file.ops.filter(({ target, code }) => target !== 'http:external' || !requests(code, entry.field))
  }
}

function addUnchangedScreens(
  run: Run,
  entries: readonly EntryPoint[],
  usesIn: EntryUses,
  isGenerated: (path: string) => boolean,
): void {
  const counts = new Map<EntryPoint, number>()
  let screens = 0
  for (const path of screenCandidates(run, entries, isGenerated)) {
    if (screens >= MOST_SCREENS) break
    if (layerOf(run, path) !== 'ui') continue
    const used = usesIn(path, 'screen').filter(({ entry }) => (counts.get(entry) ?? 0) < MOST_SCREENS_EACH)
    if (used.length === 0) continue
    if (!run.nodes.has(fileId(path))) screens++
    const look = { type: 'file', layer: 'ui', status: 'context', ui: uiKind(path) } as const
    addNode(run, { id: fileId(path), ...look, ...fileLabel(path), file: path })
    for (const { entry, lines } of used) {
      link(run, path, entry, lines)
      counts.set(entry, (counts.get(entry) ?? 0) + 1)
    }
  }
}

/** Returns unchanged files that may be screens and contain a word of an entry point, the likeliest screens first. */
function screenCandidates(run: Run, entries: readonly EntryPoint[], isGenerated: (path: string) => boolean): string[] {
  const words = entries.flatMap(({ api, field }) => (api === 'http' ? (fixedParts(field).at(-1) ?? []) : field))
  const patterns = [...new Set(words)].filter((word) => word.length >= SHORTEST_WORD).slice(0, MOST_WORDS)
  if (patterns.length === 0) return []
  const found = mayHold(run, { patterns, as: 'words', globs: SCREEN_GLOBS })
  const unchanged = found.filter((path) => !run.reviewedAt.has(path) && !isGenerated(path))
  const layers = new Map(unchanged.map((path) => [path, roleOf(path, run.config, '')]))
  const placed = (layer: string) => unchanged.filter((path) => layers.get(path) === layer)
  return [...placed('ui'), ...placed('other')].slice(0, MOST_CANDIDATES)
}

/** Adds an edge from a file to an entry point that it calls. `lines` are the numbers of the calling lines. */
function link(run: Run, path: string, entry: EntryPoint, lines?: readonly number[]): void {
  const edge = run.edges.addEdge({
    from: fileId(path),
    to: entryId(entry.key),
    kind: 'call',
    label: operationWord(entry),
  })
  if (lines) edge.at = [...new Set([...(edge.at ?? []), ...lines])].sort((a, b) => a - b)
}
