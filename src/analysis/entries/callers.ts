import { groupBy } from '../../../common/group-by.ts'
import { once } from '../../../common/once.ts'
import type { EffectOp, EntryPoint } from '../../../common/records/findings.ts'
import type { Layer } from '../../../common/records/profile.ts'
import { addNode, entryId, fileId, fileLabel, operationWord } from '../reading/map.ts'
import { layerOf, roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { isScript, isSource } from '../text/source-files.ts'
import { SCREEN_GLOBS } from './client-calls.ts'
import { indirectUses } from './client-functions.ts'
import type { Entries } from './entries.ts'
import { askedParts, constantName, fixedParts, requests } from './entry-uses.ts'
import { type EntryUse, type EntryUses, entryUses } from './file-uses.ts'
import { type ProcedureNames, procedureNames } from './procedures.ts'

const SHORTEST_WORD = 4
const MOST_WORDS = 60
const MOST_CANDIDATES = 300
const MOST_SERVICES = 150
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
    const own = layerOf(run, path)
    addContextFile(run, path, own === 'other' ? 'entry' : own)
    run.edges.addEdge({ from: entryId(key), to: fileId(path), kind: 'call', label: operationWord(entry) })
  }
}

const addContextFile = (run: Run, path: string, layer: Layer) =>
  addNode(run, { id: fileId(path), type: 'file', layer, ...fileLabel(path), file: path, status: 'context' })

const RESOLVER = /(?:^|\/)resolvers?\/(?!.*\.(?:graphql|gql)$)/

const answeringFile = ({ key, implFile, file }: EntryPoint, { implFiles }: Entries): string | undefined =>
  implFile ?? implFiles.get(key) ?? (RESOLVER.test(file) ? file : undefined)

/**
 * Links the entry points to the changed files and unchanged screens that call them. Requests to the application's own
 * routes no longer count as external effects.
 */
export function addCallers(run: Run, entries: Entries, isGenerated: (path: string) => boolean): void {
  const routes = once(() => Array.from(entries.implFiles.keys(), (key) => key.split(' ')[1] ?? '').filter(isSpecific))
  for (const file of run.reviewed)
    file.ops = file.ops.filter((op) => !isToUnknownHost(op) || !routes().some((route) => requests(op.code, route)))
  if (entries.list.length === 0) return
  const procedures = procedureNames(run, entries.list)
  const usesIn = entryUses(run, entries, procedures)
  for (const file of run.reviewed) {
    if (!file.content) continue
    const isScreen = file.layer === 'ui'
    if (!isScreen && !isSource(file.path)) continue
    const uses = usesIn(file.path, isScreen ? 'screen' : 'client')
    for (const { entry, lines } of uses) link(run, file.path, entry, isScreen ? undefined : lines)
    file.ops = withoutOwnRequests(file.ops, uses)
  }
  const naming = namingFiles(run, entries.list, procedures)
  const kindOf = (path: string) => (layerOf(run, path) === 'ui' ? 'screen' : 'client')
  const clients = [...naming, ...generatedClients(run)].filter(isScript)
  const indirect = indirectUses(run, entries.list, clients, (path) => usesIn(path, kindOf(path)))
  for (const { path, entry } of indirect) if (run.reviewedAt.has(path)) link(run, path, entry)
  const screens = naming.filter((path) => !isGenerated(path))
  addUnchangedScreens(run, screens, usesIn, indirect)
}

const isToUnknownHost = ({ target }: EffectOp): boolean => target === 'http:external'

// Other services have paths like "/users", too.
const isSpecific = (path: string): boolean => path.startsWith('/') && askedParts(path).length > 1

/** The address may be on a later line than the call: `axios({`, `url: '/orders'`. */
function withoutOwnRequests(ops: readonly EffectOp[], uses: readonly EntryUse[]): EffectOp[] {
  const isOwn = ({ change, line, code }: EffectOp) =>
    uses.some((use) => requests(code, use.entry.field) || (change === 'added' && use.lines.includes(line)))
  return ops.filter((op) => !isToUnknownHost(op) || !isOwn(op))
}

/** Adds the unchanged screens that call an entry point, those that request it themselves first. */
function addUnchangedScreens(
  run: Run,
  naming: readonly string[],
  usesIn: EntryUses,
  indirect: readonly (EntryUse & { path: string })[],
): void {
  const counts = new Map<EntryPoint, number>()
  let screens = 0
  function add(path: string, uses: readonly EntryUse[]) {
    const used = uses.filter(({ entry }) => (counts.get(entry) ?? 0) < MOST_SCREENS_EACH)
    if (screens >= MOST_SCREENS || used.length === 0) return
    if (!run.nodes.has(fileId(path))) screens++
    addContextFile(run, path, 'ui')
    for (const { entry, lines } of used) link(run, path, entry, lines)
    for (const entry of new Set(used.map((use) => use.entry))) counts.set(entry, (counts.get(entry) ?? 0) + 1)
  }
  for (const path of naming)
    if (!run.reviewedAt.has(path) && layerOf(run, path) === 'ui') add(path, usesIn(path, 'screen'))
  for (const [path, uses] of groupBy(indirect, (use) => use.path)) if (!run.reviewedAt.has(path)) add(path, uses)
}

const GENERATED = /(?:^|\/)(?:__generated__|generated)\/.*\.[jt]s$/
const MOST_GENERATED = 100

/** Returns files that searches leave out, but that may contain the functions of an API client. */
const generatedClients = (run: Run): string[] =>
  [...run.workingFiles].filter((path) => GENERATED.test(path)).slice(0, MOST_GENERATED)

/** Returns the files that contain a word of an entry point, the likeliest screens first. */
function namingFiles(run: Run, entries: readonly EntryPoint[], procedures: ProcedureNames): string[] {
  const words = entries.flatMap((entry) => {
    const { api, field } = entry
    // A key like `create` is too common.
    if (api === 'rpc') return procedures(entry).flatMap(({ name, routers }) => (name === field ? name : routers))
    if (api !== 'http') return field
    const part = fixedParts(field).at(-1)
    return part === undefined ? [] : [part, constantName(part)]
  })
  const patterns = [...new Set(words)].filter((word) => word.length >= SHORTEST_WORD).slice(0, MOST_WORDS)
  if (patterns.length === 0) return []
  const found = mayHold(run, { patterns, as: 'words', globs: SCREEN_GLOBS })
  const layers = new Map(found.map((path) => [path, roleOf(path, run.config, '')]))
  const placed = (layer: string) => found.filter((path) => layers.get(path) === layer)
  const screens = [...placed('ui'), ...placed('other')].slice(0, MOST_CANDIDATES)
  // API functions may be in a folder like `services`.
  return [...screens, ...[...placed('service'), ...placed('data')].slice(0, MOST_SERVICES)]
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
