import { attemptTo } from '../../../common/attempt.ts'
import { groupBy } from '../../../common/group-by.ts'
import { keeping, once } from '../../../common/once.ts'
import type { FunctionRef } from '../../../common/records/map.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { textsAt } from '../../git/files/texts-at.ts'
import type { FileList } from '../../packs/contract.ts'
import { handlerRef } from '../../packs/go/handler-ref.ts'
import type { ModuleCode } from '../../packs/program/code.ts'
import { lineStarts } from '../../packs/program/lines.ts'
import type { Outline } from '../../packs/program/outline.ts'
import type { FoundRoute, NamedModules, ProgramReader } from '../../packs/program/routes.ts'
import type { FunctionValue } from '../../packs/program/values.ts'
import { PROGRAMS, READERS } from '../../packs/registry.ts'
import { fileListOf } from '../../packs/shared/file-lists.ts'
import { namesOf } from '../calls/names.ts'
import { type Run, textIdentity } from '../reading/run.ts'
import { holder, mayFit, mayHold } from '../reading/search.ts'
import type { WholeDefinition } from './definitions.ts'
import { handlerOf } from './handlers.ts'
import { explainPaths } from './path-names.ts'
import { isTest } from './tests.ts'

/** The routes that the programs of a repository add while they run. */
export interface ProgramRoutes {
  all(): readonly WholeDefinition[]
  at(file: string): readonly WholeDefinition[]
  /** Returns the files that declare them. */
  files(): Iterable<string>
  /** Whether the routes may depend on the code of a file. */
  reads(file: string): boolean
}

/** The code of a program: that in the worktree, or that at the base of the change. */
export interface Code {
  name: 'now' | 'before'
  files: FileList
  textOf(file: string): string
  /** The files that another version has with another text, or not at all. */
  edited: ReadonlySet<string>
  /** By old path: the files that were renamed since. */
  renamed: ReadonlyMap<string, string>
}

const MOST_FILES = 2000

// By `textIdentity`, so that all worktrees share them.
const codes = new WeakMap<object, ModuleCode>()

/** By language: whether the functions of a text may add routes. */
const addsRoutes = new Map(
  Object.entries(PROGRAMS).map(([id, { ere }]) => [id, holder({ patterns: [ere], as: 'extended' })]),
)

// The answers for a file are kept by function.
const namesTests = new LruCache<(text: string) => boolean>(1024 * 1024)
const namesTest = (names: string) =>
  namesTests.get(names) ?? namesTests.keep(names, holder({ patterns: names.split(' '), as: 'words' }), names.length)

// By commit and search, and then by path.
const testsAtBase = new LruCache<Map<string, boolean>>(4 * 1024 * 1024)
const SIZE_OF_TESTS = 20_000
const testedAtBase = (search: string) =>
  testsAtBase.get(search) ?? testsAtBase.keep(search, new Map(), search.length + SIZE_OF_TESTS)

/** Returns the code in the worktree. */
export const codeNow = ({ workingFiles, textOf }: Run): Code => ({
  name: 'now',
  files: workingFiles,
  textOf,
  edited: new Set(),
  renamed: new Map(),
})

/** Returns the code at the base of the change. */
export function codeBefore(run: Run): Code {
  const files = run.files.filter(({ status, untracked }) => status !== 'added' && !untracked)
  const edited = new Set(files.map(({ path, oldPath }) => oldPath ?? path))
  const texts = once(() => textsAt(run.repo, run.commit, [...edited]))
  const textOf = (path: string) => {
    if (!edited.has(path)) return run.textOf(path)
    return texts().get(path) ?? ''
  }
  const renamed = new Map(files.map(({ path, oldPath }) => [oldPath ?? path, path]))
  return { name: 'before', files: fileListOf(run.baseFiles, textOf, 'before'), textOf, edited, renamed }
}

export function programRoutes(run: Run, version: Code): ProgramRoutes {
  const programs = once(() =>
    Object.entries(PROGRAMS).map(([id, reader]) => routesOf(run, version, id as LanguageId, reader)),
  )
  const all = once(() => programs().flatMap(({ routes }) => explained(run, routes)))
  const byFile = once(() => groupBy(all(), ({ file }) => file))
  return {
    all,
    at: (file) => byFile().get(file) ?? [],
    files: () => byFile().keys(),
    reads: (file) => programs().some(({ read }) => read.has(file)),
  }
}

type ProgramRoute = WholeDefinition & { file: string; end: number }

interface Program {
  routes: ProgramRoute[]
  /** The files that were read to find them. */
  read: ReadonlySet<string>
}

const pathsIn = (joined: string) => (joined ? joined.split('\0') : [])

function routesOf(run: Run, version: Code, language: LanguageId, reader: ProgramReader): Program {
  const { findings } = run
  const { globs, files } = READERS[language]
  /** Sorts by the paths in the worktree, because both versions of a program must run in the same order. */
  const inOrder = (paths: readonly string[]) =>
    paths
      .map((path) => [version.renamed.get(path) ?? path, path] as const)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([, path]) => path)
  const ownCode = (paths: readonly string[], isWanted: (path: string) => boolean) =>
    inOrder(paths.filter((path) => files.test(path) && !isTest(path, run.config) && isWanted(path))).join('\0')
  /** The search only reads the worktree, so files with another text are always included. */
  const inVersion = (paths: readonly string[], isWanted: (path: string) => boolean) =>
    ownCode([...new Set([...paths.filter((path) => version.files.has(path)), ...version.edited])], isWanted)
  // The search returns all changed files, too.
  const isChanged = new Set(run.files.map(({ path }) => path))
  /**
   * Whether a file that the search returned only because it was edited is one that the search should find. `search`
   * identifies the test: the names that it looks for, or the language and a colon, because a name may be "go".
   */
  const isFound = (test: (text: string) => boolean, search: string) => {
    const atBase = testedAtBase(`${run.commit} ${search}`)
    return (path: string): boolean => {
      if (!version.edited.has(path)) return !isChanged.has(path) || run.known(path, test)
      const answer = atBase.get(path) ?? test(version.textOf(path))
      atBase.set(path, answer)
      return answer
    }
  }
  const adding = findings.source(`files that add routes in ${language} ${version.name}`, () =>
    inVersion(
      mayFit(run, [{ ere: reader.ere, language }], MOST_FILES),
      isFound(addsRoutes.get(language)!, `${language}:`),
    ),
  )
  const naming = findings.source(`files with names in ${language} ${version.name}`, (names) =>
    inVersion(mayHold(run, { patterns: names.split(' '), as: 'words', globs }), isFound(namesTest(names), names)),
  )
  const { outlineOf, modulesIn = () => '{}' } = reader
  const namedModules = findings.source(`modules that files name in ${language} ${version.name}`, (file) =>
    version.edited.has(file) ? modulesIn(version.textOf(file)) : run.known(file, modulesIn),
  )
  const lookUp = findings.source(
    `names in ${language} ${version.name}`,
    (question) => reader.lookUp?.(question, version.files),
    () => [READERS[language].index?.(version.files) ?? version.files],
  )
  const outlines = keeping((file) => {
    if (!outlineOf) return undefined
    return version.edited.has(file) ? outlineOf(version.textOf(file)) : run.known(file, outlineOf)
  })
  const seeOutline = findings.source(`outlines in ${language} ${version.name}`, (file) => outlines(file)?.text)
  const outlineAt = (file: string) => {
    // The text at the base stays the same while the file is edited.
    if (!version.edited.has(file)) seeOutline(file)
    return outlines(file)
  }
  const textOf = (file: string) => outlineAt(file)?.text ?? version.textOf(file)
  const codeOf = keeping((file) => {
    const id = outlineAt(file) ?? (version.edited.has(file) ? {} : run.known(file, textIdentity))
    const translated = () => attemptTo(`read ${file}`, () => reader.translate(textOf(file), file))
    const code = codes.get(id) ?? translated() ?? { text: '', statements: [], imports: [] }
    codes.set(id, code)
    return code
  })
  const seeBase = findings.source('commit at the base', () => run.commit)
  // Each worktree has its own, because others have other edits.
  const { routes, read } = findings.keep(`${version.name} routes in ${language} ${run.repo}`, () => {
    const read = new Set<string>()
    const sources = {
      files: pathsIn(adding('')),
      textOf,
      codeOf: (file: string) => {
        read.add(file)
        // Its imports may lead to a module that is created later.
        if (version.edited.has(file)) seeBase('')
        else if (reader.lookUp) {
          if (!outlineAt(file)) run.see(file)
        } else if (outlineAt(file)) namesOf(run).seeImported(file)
        else namesOf(run).see(file)
        return codeOf(file)
      },
      filesWith: (names: readonly string[]) => pathsIn(naming(names.join(' '))),
      lookUp,
      modulesIn: (file: string) => JSON.parse(namedModules(file)) as NamedModules,
    }
    const lineOf = keeping((file) => lineStarts(textOf(file)))
    // An error in one language must not hide the routes of the others.
    const routes = attemptTo(`find the routes in ${language}`, () => reader.routesOf(sources, version.files)) ?? []
    const found = routes.map((route) =>
      definitionOf(route, textOf(route.file), lineOf(route.file), language !== 'typescript'),
    )
    return { routes: found, read }
  })
  return { routes: routes.map((route) => inWholeText(route, outlines(route.file))), read }
}

function inWholeText(route: ProgramRoute, outline: Outline | undefined): ProgramRoute {
  if (!outline) return route
  const { lines } = outline
  return { ...route, line: lines[route.line - 1]!, end: lines[route.end - 2]! + 1 }
}

/** Returns the routes with the values of settings in their paths. */
function explained(run: Run, routes: readonly ProgramRoute[]): ProgramRoute[] {
  const explain = explainPaths(run, (file, name) => handlerOf(run, file, name)?.file ?? file)
  return routes.map((route) => ({ ...route, field: explain(route.file, route.field, true) }))
}

function definitionOf(
  { root, field, file, code, handledBy, handler, ofClass }: FoundRoute,
  text: string,
  lineAt: (offset: number) => number,
  /** Whether the language's routes name their handlers, rather than calling them. */
  isNamed: boolean,
): ProgramRoute {
  // The calls of a chain may each add a route.
  const start = code.is === 'call' && code.callee.is === 'member' ? code.callee.to : code.from
  const route = {
    api: 'http',
    isRun: true,
    root,
    field,
    file,
    line: lineAt(start),
    end: lineAt(code.to) + 1,
  } as const
  if (ofClass) {
    const { code, scope } = ofClass.type
    return { ...route, parts: ofClass.parts, answers: { file: scope.file, fn: code.name }, handler: code.name }
  }
  const isWritten = (fn: FunctionValue) => fn.scope.file === file && code.from <= fn.code.from && fn.code.to <= code.to
  if (handler?.is === 'function' || (handledBy && isWritten(handledBy))) return { ...route, answers: null }
  if (handledBy) return { ...route, answers: refOf(handledBy), ...(isNamed && { handler: handledBy.code.name }) }
  if (!handler) return { ...route, answers: null }
  if (!isNamed) return route
  const name = handlerRef(text.slice(handler.from, handler.to))
  return { ...route, ...(name ? { handler: name } : { answers: null }) }
}

/** A Go method is named `Type.Method`. */
const refOf = ({ code: { name, of }, scope: { file } }: FunctionValue): FunctionRef => ({
  file,
  fn: of === undefined ? name : `${of}.${name}`,
})
