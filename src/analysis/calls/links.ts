import type { CallPair, FunctionRef } from '../../../common/records/map.ts'
import type { FileList } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { type ServiceRegistry, serviceCalls } from '../effects/services.ts'
import { uiKind } from '../reading/roles.ts'
import { addNode, addOnce, type CallPairs, type ChangedFile, fileId, fileLabel, type Run } from '../reading/run.ts'
import { type CalledName, calledNames, piecesOf, shortName } from './called-names.ts'
import { importedWords } from './import-lines.ts'

/** What the change took away, for those that still name it. */
export interface Gone {
  /** The working files with the deleted paths and the old paths of moved files. */
  files: FileList
  /** By file, the names that it declared at the base and no longer declares. */
  names: ReadonlyMap<string, ReadonlySet<string>>
}

const importsOf = (text: string, path: string): string[] => languageOf(path).imports(text)

/** The files that a file leads to, each once: what it imports, or in Go what it calls. With `gone`, also those it led to. */
export function linkedFiles(run: Pick<Run, 'known' | 'textOf' | 'workingFiles'>, path: string, gone?: Gone): string[] {
  const { links, resolve } = languageOf(path)
  if (links) return links(path, run.textOf(path), run.workingFiles, gone?.names)
  const found = run
    .known(path, importsOf)
    .flatMap(
      (specifier) => resolve(path, specifier, run.workingFiles) ?? (gone && resolve(path, specifier, gone.files)) ?? [],
    )
  return [...new Set(found)]
}

/** How a file reaches functions of others. */
export interface Reach {
  /** Names imported one by one. */
  named: ReadonlyMap<string, FunctionRef>
  /** Whole modules by their local names. */
  modules: ReadonlyMap<string, string>
  /** What a piece of the file calls through the registry. */
  services(piece: string): FunctionRef[]
  /** What the language's reader sees a piece reach beyond all this. */
  seen(piece: string): FunctionRef[]
  /** Whether an import statement has a word, of this repository or not. */
  isImported(word: string): boolean
}

export function reachOf(path: string, content: string, files: FileList, registry: ServiceRegistry | null): Reach {
  const reader = languageOf(path)
  const named = [...reader.namedImports(path, content, files)].filter(([name]) => !name.startsWith('type '))
  let imported: ReadonlySet<string> | undefined
  return {
    named: new Map(named),
    modules: reader.moduleImports(path, content, files),
    services: (piece) => serviceCalls(piece, registry),
    seen: (piece) => reader.callsIn?.(path, content, piece, files) ?? [],
    isImported(word) {
      imported ??= importedWords(content.split('\n'))
      return imported.has(word)
    },
  }
}

/** What a piece of a file calls in other files, each function once. */
export function callsIn(reach: Reach, piece: string): FunctionRef[] {
  const called = calledNames(piece)
  const names = new Set(called.map(({ name }) => name))
  return eachOnce([
    ...namedIn(reach, names),
    ...throughModules(reach, called),
    ...reach.services(piece),
    ...reach.seen(piece),
  ])
}

/** The functions that a piece of their own file calls; what it calls on an import may only be named like them. */
export function localCalls(fns: readonly { name: string }[], piece: string, { isImported }: Reach): string[] {
  const own = calledNames(piece).filter(({ owner }) => !owner || !isImported(owner))
  const called = new Set(own.map(({ name }) => name))
  return [...new Set(fns.map(({ name }) => name))].filter((name) => called.has(shortName(name)))
}

const namedIn = ({ named }: Reach, names: ReadonlySet<string>): FunctionRef[] =>
  [...named].flatMap(([name, ref]) => (names.has(name) ? ref : []))

const throughModules = ({ modules }: Reach, called: readonly CalledName[]): FunctionRef[] =>
  called.flatMap(({ owner = '', name }) => {
    const file = modules.get(owner)
    return file ? { file, fn: name } : []
  })

/** A function's name among those of all files. */
export const functionKey = ({ file, fn }: FunctionRef): string => `${file}#${fn}`

export const eachOnce = (refs: readonly FunctionRef[]): FunctionRef[] => [
  ...new Map(refs.map((ref) => [functionKey(ref), ref])).values(),
]

/** Which function of a file calls which, within the file and in others. */
export function callPairs(path: string, content: string, files: FileList, registry: ServiceRegistry | null): CallPairs {
  const reach = reachOf(path, content, files, registry)
  const fns = languageOf(path).functions(content)
  const byFile = new Map<string, Map<string, CallPair>>()
  const local = new Map<string, string[]>()
  const named = new Set([...Array.from(reach.named.values(), ({ file }) => file), ...reach.modules.values()])

  for (const { from, piece } of piecesOf(content, fns)) {
    const seen = reach.seen(piece)
    for (const { file } of seen) named.add(file)
    // An imported name counts wherever it stands: functions are also assigned, passed on and extended.
    const words = new Set(piece.match(/[\w$]+/g))
    const reached = [
      ...namedIn(reach, words),
      ...throughModules(reach, calledNames(piece)),
      ...reach.services(piece),
      ...seen,
    ]
    for (const { file, fn } of reached) {
      const pairs = byFile.get(file) ?? new Map<string, CallPair>()
      byFile.set(file, pairs.set(`${from ?? ''}#${fn}`, { from, to: fn }))
    }
    const own = from === null ? [] : localCalls(fns, piece, reach).filter((name) => name !== from)
    if (from !== null && own.length > 0) local.set(from, [...new Set([...(local.get(from) ?? []), ...own])])
  }
  return { byFile: new Map(Array.from(byFile, ([file, pairs]) => [file, [...pairs.values()]])), local, named }
}

/** Puts the reviewed files on the map, with the calls between them. */
export function linkFiles(run: Run, registry: ServiceRegistry | null): void {
  const drawn = run.reviewed.filter(({ layer }) => layer !== 'schema')
  for (const file of drawn) {
    if (file.content) file.callPairs = callPairs(file.path, file.content, run.workingFiles, registry)
    addFileNode(run, file)
  }
  for (const [at, file] of run.reviewed.entries()) {
    if (file.callPairs) linkFile(run, file, file.callPairs, registry)
    run.report({ step: 2, done: at + 1, total: run.reviewed.length })
  }
}

function addFileNode(run: Run, { path, layer, status, added, removed, fns, callPairs }: ChangedFile): void {
  addNode(run, {
    id: fileId(path),
    type: 'file',
    layer,
    ...fileLabel(path),
    file: path,
    status,
    added,
    removed,
    fnNames: fns.map(({ name }) => name),
    ...(callPairs && {
      localCalls: Object.fromEntries(Array.from(callPairs.local, ([name, called]) => [name, [...called]])),
    }),
    ...(layer === 'ui' && { ui: uiKind(path) }),
  })
}

function linkFile(run: Run, { path, content }: ChangedFile, calls: CallPairs, registry: ServiceRegistry | null): void {
  const edgeTo = (file: string) => run.edges.addEdge({ from: fileId(path), to: fileId(file), kind: 'call' })
  for (const file of linkedFiles(run, path)) {
    if (!run.reviewedAt.has(file)) continue
    run.edges.addCalls(edgeTo(file), calls.named.has(file) ? (calls.byFile.get(file) ?? []) : undefined)
  }
  for (const { file, fn } of serviceCalls(content, registry)) {
    if (!run.reviewedAt.has(file)) continue
    const edge = edgeTo(file)
    addOnce(edge.fns, fn)
    run.edges.addCalls(edge, calls.byFile.get(file) ?? [])
  }
}
