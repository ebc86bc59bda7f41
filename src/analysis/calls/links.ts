import { groupBy } from '../../../common/group-by.ts'
import { once, oncePer } from '../../../common/once.ts'
import type { CallPair, FunctionRef } from '../../../common/records/map.ts'
import { addOnce } from '../../base/add-once.ts'
import type { FileList } from '../../packs/contract.ts'
import { fileNamed, functionsOf, languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { DATA } from '../../packs/shared/project.ts'
import { type ServiceRegistry, serviceCalls } from '../effects/services.ts'
import { addNode, fileId, fileLabel } from '../reading/map.ts'
import type { CallPairs, ChangedFile, Run } from '../reading/run.ts'
import { type ImportedName, importedNames } from '../text/imported-names.ts'
import { bareCode, blank } from './bare-code.ts'
import { type CalledName, calledNames, codeWithoutText, piecesOf, variablesIn } from './called-names.ts'
import { dataIn } from './data.ts'
import { importedWords } from './import-lines.ts'
import { calledFiles } from './linked-files.ts'
import { type MethodRef, type Names, namesOf } from './names.ts'
import { namesImported } from './names-in-file.ts'

/** Resolves the calls of a file. */
export interface Reach {
  /** Individually imported names, by local name. */
  named: ReadonlyMap<string, FunctionRef>
  /** The files that it imports, as a whole or in part. */
  imported: ReadonlySet<string>
  /** Returns the function of another file that a call means. If several match, the last one above `line` wins. */
  called(call: CalledName, line?: number): MethodRef | undefined
  /** Returns the functions that a framework calls for a piece of code: to provide parameters, or to allow a request. */
  provided(piece: string): MethodRef[]
  /** Returns the methods that a piece of code calls through the service registry. */
  services(piece: string): FunctionRef[]
  /** Returns further calls into other files that only the language's reader can find. */
  seen(piece: string): FunctionRef[]
  /** Returns the calls within the file; undefined if the language's reader can't find them. */
  seenWithin?(piece: string): string[]
  /** Whether a called function is certainly not declared in this file. */
  isForeign(call: CalledName): boolean
}

const OWN = new Set(['this', 'self', 'cls', 'that', 'exports'])
// Variables and classes, which may have functions of their own.
const HOLDER =
  /^(?:export\s+)?(?:default\s+)?(?:(?:const|let|var|(?:abstract\s+)?class)\s+([\w$]+)|([\w$]+)\s*=(?!=))/gm

// `const router = new Router({ prefix: '/orders' })`, `app = FastAPI()`, but not `const orders = withErrors(service)`
const MADE =
  /^(?:export\s+)?(?:(?:const|let|var)\s+)?([\w$]+)\s*=\s*(?:new\s+)?([\w$]+)(?:\.[\w$]+)*\((?:(?<=\b[A-Z][\w$]*\()[^()]*)?\)/gm

// An injected parameter: `user: CurrentUser`
const HANDED_IN = /\w\s*:\s*([A-Z]\w*)\s*(?=[,)=])/g
const typesHandedIn = (piece: string) => Array.from(piece.matchAll(HANDED_IN), ([, type = '']) => type)

// `@UseGuards(Session('jwt'), RolesGuard)`, `@Param('id', ParseId)`, `Depends(Authenticated(scope=ADMIN))`, `permission_classes = [IsOwner]`
const HANDED_OVER =
  /(?:@(?:Use(?:Filters|Guards|Interceptors|Pipes)|Body|Param|Query)\s*|\bDepends|_classes\s*=\s*)[([]((?:[^()[\]]|\([^()]*\)){1,500})/g
const classesHandedOver = (piece: string): string[] => [
  ...new Set(Array.from(piece.matchAll(HANDED_OVER), ([, list = '']) => list.match(/\b[A-Z][\w$]*/g) ?? []).flat()),
]
const BY_FRAMEWORK = [
  'canActivate',
  'catch',
  'intercept',
  'transform',
  '__call__',
  'has_permission',
  'has_object_permission',
]

/** Whether a framework calls a method of the classes that it is given, so that no code does. */
export const isForFramework = (method: string): boolean => BY_FRAMEWORK.includes(method)

/** Without `names`, only the file's own imports are resolved. */
export function reachOf(
  path: string,
  content: string,
  files: FileList,
  registry: ServiceRegistry | null,
  names?: Names,
): Reach {
  const reader = languageOf(path)
  const types = new Set(importedNames(content).flatMap(({ local, isType }) => (isType ? local : [])))
  const imports = [...namesImported(path, content, files)].filter(
    ([name]) => !name.startsWith('type ') && !types.has(name),
  )
  const modules = reader.moduleImports(path, content, files)
  const words = once(() => importedWords(content.split('\n')))
  const holders = once(() => {
    const names = new Set(Array.from(content.matchAll(HOLDER), ([, declared, assigned]) => declared ?? assigned))
    for (const [, name, maker = ''] of content.matchAll(MADE)) if (words().has(maker)) names.delete(name)
    return names
  })
  // Following re-exports is slow, so it is only done for names that the change declares.
  const origin = (ref: FunctionRef) => (names?.isChanged(ref.fn) && names.origin(ref)) || ref
  const named = new Map(imports.map(([name, ref]) => [name, origin(ref)]))
  const meant = ({ owners, name }: CalledName, line?: number) => {
    const found = names?.meant(path, [...owners, name], line)
    return found?.file === path ? undefined : found
  }
  return {
    named,
    imported: new Set([...imports.map(([, { file }]) => file), ...modules.values()]),
    called(call, line) {
      const [first = '', second] = call.owners
      const module = second === undefined ? modules.get(first) : undefined
      if (module) return origin({ file: module, fn: call.name })
      const imported = first ? undefined : named.get(call.name)
      if (imported || !names?.isChanged(call.name)) return imported
      return first || words().has(call.name) ? meant(call, line) : undefined
    },
    provided: (piece) => [
      ...typesHandedIn(piece).flatMap((type) => names?.providerOf(path, type) ?? []),
      ...(names ? BY_FRAMEWORK.filter(names.isChanged) : []).flatMap((method) =>
        classesHandedOver(piece).flatMap((name) => names?.meant(path, [name, method]) ?? []),
      ),
    ],
    services: (piece) => serviceCalls(piece, registry),
    seen: (piece) => reader.callsIn?.(path, content, piece, files) ?? [],
    ...(reader.callsWithin && { seenWithin: (piece) => reader.callsWithin!(path, content, piece, files) }),
    isForeign({ owners, name }) {
      const [first, second] = owners
      if (!first) return words().has(name) || !!reader.builtIn?.has(name)
      if (!second && OWN.has(first)) return false
      if (words().has(owners.at(-1)!)) return true
      const found = names?.meant(path, [...owners, name])
      return found ? found.file !== path : !!names && (!!second || !holders().has(first))
    },
  }
}

/** Returns the functions of other files that a piece of code calls, each once. `line` is the line after the piece. */
export function callsIn(reach: Reach, piece: string, line?: number): MethodRef[] {
  const calls = calledNames(piece).flatMap((call) => reach.called(call, line) ?? [])
  return eachOnce([...calls, ...reach.provided(piece), ...reach.services(piece), ...reach.seen(piece)])
}

/** The names of a file's functions by the name that calls use, and their positions in the file. */
const namesAmong = oncePer((fns: readonly { name: string }[]) => {
  const names = [...new Set(fns.map(({ name }) => name))]
  return { byMember: groupBy(names, memberName), places: new Map(names.map((name, at) => [name, at])) }
})

/** Returns the functions that a piece of code calls in its own file. Calls on imported objects don't count. */
export function localCalls(
  fns: readonly { name: string }[],
  piece: string,
  { isForeign, seenWithin }: Reach,
): string[] {
  const { byMember, places } = namesAmong(fns)
  const called = seenWithin
    ? seenWithin(piece).filter((name) => places.has(name))
    : calledNames(piece).flatMap((call) =>
        byMember.has(call.name) && !isForeign(call) && !(call.isArgument && variablesIn(piece).has(call.name))
          ? byMember.get(call.name)!
          : [],
      )
  return [...new Set(called)].sort((a, b) => places.get(a)! - places.get(b)!)
}

export const functionKey = ({ file, fn }: FunctionRef): string => `${file}#${fn}`

export const eachOnce = (refs: readonly MethodRef[]): MethodRef[] => [
  ...new Map(refs.map((ref) => [`${functionKey(ref)} ${ref.owner ?? ''}`, ref])).values(),
]

/** Returns the files whose names a file only re-exports, so it calls none of their code. */
function passedOn(path: string, content: string, files: FileList, imported: readonly ImportedName[]): string[] {
  const used = new Set(imported.map(({ specifier }) => specifier))
  const from = new Set(
    languageOf(path)
      .given?.(content)
      .flatMap((each) => each.from ?? []),
  )
  return [...from].flatMap((specifier) => (used.has(specifier) ? [] : (fileNamed(path, specifier, files) ?? [])))
}

// `order: Order,`, `orders: list[Order] = …`, `-> Order:`, `find<Order>(id)`
const TYPE =
  /(?<=[\w)\]?]):\s*(?:[\w.]+[<[])?[A-Z][\w.]*[>\]]*(?:\s*\|\s*\w+)*(?=\s*(?:[,)={;]|$))|->[^:\n]+(?=:)|(?<=\w)<[A-Z][^<>()\n]*>(?=\()/gm

// Except for members: `this.place`, but `...place`
const NAME = /(?<![\w$]|(?<!\.\.)\.)[\w$]+/g

/** `if TYPE_CHECKING:` */
const FOR_TYPES = /^([ \t]*)if[ \t]+(?:typing\.)?TYPE_CHECKING[ \t]*:.*(?:\n\1[ \t]+.*|\n[ \t]*(?=\n))*/gm

/** Blanks out texts and the imports of types in Python. */
const codeThatRuns = (path: string, text: string): string => bareCode(path, text).replace(FOR_TYPES, blank)

/** Returns which function calls which, within the file and in others. */
export function callPairs(
  path: string,
  content: string,
  files: FileList,
  registry: ServiceRegistry | null,
  names?: Names,
): CallPairs {
  const text = path.endsWith('.py') ? codeThatRuns(path, content) : content
  const reach = reachOf(path, text, files, registry, names)
  const fns = names?.functionsAt(path) ?? functionsOf(content, path)
  const byFile = new Map<string, Map<string, CallPair>>()
  const local = new Map<string, string[]>()
  const imported = importedNames(content)
  const named = new Set([...reach.imported, ...passedOn(path, content, files, imported)])
  const defaults = imported.flatMap(({ local, name, isType }) => (name === undefined && !isType ? local : []))
  const isFunction = ({ file, fn }: FunctionRef) => !!names?.functionsAt(file).some(({ name }) => name === fn)
  /** Returns the function behind a default import. Other values may contain any function of their file. */
  const functionBehind = (local: string, line: number) => {
    const found = reach.called({ owners: [], name: local }, line)
    return found && isFunction(found) ? found : []
  }

  for (const { from, piece, end } of piecesOf(text, fns)) {
    // Every use of an imported name counts, except as a type: functions are also assigned, passed as arguments and extended.
    const code = codeWithoutText(piece)
    const words = new Set((from === null ? code : code.replace(TYPE, '')).match(NAME))
    const certain = [
      ...[...reach.named].flatMap(([name, ref]) => (words.has(name) ? ref : [])),
      ...defaults.flatMap((local) => (words.has(local) ? functionBehind(local, end) : [])),
      ...calledNames(piece).flatMap((call) => (call.owners.length > 0 && reach.called(call, end)) || []),
      ...reach.seen(piece),
    ]
    for (const { file } of certain) named.add(file)
    for (const { file, fn } of [...certain, ...reach.services(piece)]) {
      const pairs = byFile.get(file) ?? new Map<string, CallPair>()
      byFile.set(file, pairs.set(`${from ?? ''}#${fn}`, { from, to: fn }))
    }
    const own = from === null ? [] : localCalls(fns, piece, reach).filter((name) => name !== from)
    if (from !== null && own.length > 0) local.set(from, [...new Set([...(local.get(from) ?? []), ...own])])
  }
  return { byFile: new Map(Array.from(byFile, ([file, pairs]) => [file, [...pairs.values()]])), local, named }
}

/** Whether a file uses code of another one, and doesn't only import it. */
export const usesCode = (run: Run, path: string, file: string): boolean =>
  run.findings.keep(`code of ${file} in ${path}`, () => {
    const names = namesOf(run)
    names.see(path)
    // It doesn't matter which function calls the other file, so read the text as a whole.
    const whole = { ...names, functionsAt: () => [] }
    const pairs = callPairs(path, run.textOf(path), run.workingFiles, null, whole)
    return calledFiles(run, path, pairs, (each) => each === file).length > 0
  })

const NO_CALLS: CallPairs = { byFile: new Map(), local: new Map(), named: new Set() }

/** Adds the reviewed files to the map, with the calls between them. */
export function linkFiles(run: Run, registry: ServiceRegistry | null): void {
  const drawn = run.reviewed.filter(({ layer }) => layer !== 'schema')
  const names = namesOf(run)
  const seeRegistry = run.findings.source('services', () => registry?.id)
  const isReviewed = run.findings.source(
    'reviewed',
    (path) => run.reviewedAt.has(path),
    () => run.reviewedAt.keys(),
  )
  /** By path. */
  const linked = new Map<string, readonly string[]>()
  for (const file of drawn) {
    const { path, content } = file
    if (content) {
      const { pairs, files } = run.findings.keep(`calls ${path}`, () => {
        names.see(path)
        seeRegistry('')
        const pairs = DATA.test(path) ? NO_CALLS : callPairs(path, content, run.workingFiles, registry, names)
        return { pairs, files: calledFiles(run, path, pairs, isReviewed) }
      })
      file.callPairs = pairs
      linked.set(path, files)
    }
    addFileNode(run, file)
  }
  for (const [at, file] of run.reviewed.entries()) {
    const files = linked.get(file.path)
    if (file.callPairs && files) linkFile(run, file, file.callPairs, files, registry)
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
  })
}

/** `files` are the reviewed ones that the file calls. */
function linkFile(
  run: Run,
  { path, content }: ChangedFile,
  calls: CallPairs,
  files: readonly string[],
  registry: ServiceRegistry | null,
): void {
  const edgeTo = (file: string) => run.edges.addEdge({ from: fileId(path), to: fileId(file), kind: 'call' })
  for (const file of files) {
    const data = new Set(run.known(file, dataIn))
    const called = calls.byFile.get(file)?.filter(({ to }) => !data.has(to)) ?? []
    run.edges.addCalls(edgeTo(file), calls.named.has(file) ? called : undefined)
  }
  for (const { file, fn } of serviceCalls(content, registry)) {
    if (!run.reviewedAt.has(file)) continue
    const edge = edgeTo(file)
    addOnce(edge.fns, fn)
    run.edges.addCalls(edge, calls.byFile.get(file) ?? [])
  }
}
