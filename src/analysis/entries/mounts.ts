import { basename, dirname, join } from 'node:path/posix'
import { addTo } from '../../../common/group-by.ts'
import { keeping } from '../../../common/once.ts'
import { type EntryDefinition, type MountPrefix, quoted } from '../../packs/contract.ts'
import { appliesTo, fileNamed, languageOf, MOUNTS } from '../../packs/registry.ts'
import { GIVEN_PATH, withGivenPaths } from '../../packs/shared/given-paths.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { pathIn } from '../../packs/shared/path-values.ts'
import { importedWords } from '../calls/import-lines.ts'
import { namesOf } from '../calls/names.ts'
import { importsOf } from '../calls/names-in-file.ts'
import { roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { mayFit, mayHold } from '../reading/search.ts'
import { isScript, isSource, READER_GLOBS } from '../text/source-files.ts'
import { explainPaths } from './path-names.ts'

const MOST_FILES = 200
const MOST_LEVELS = 6

/**
 * Returns the methods and full paths with which clients call a route. There are several if a router is mounted more than
 * once.
 */
export type RoutePaths = (
  file: string,
  route: Pick<EntryDefinition, 'root' | 'field' | 'on' | 'onField' | 'version' | 'isOutsidePrefix' | 'isOnlyMounted'>,
) => Pick<EntryDefinition, 'root' | 'field'>[]

export interface Mounts {
  pathsOf: RoutePaths
  /** The files whose routers others mount, with these others. */
  mounted: ReadonlyMap<string, ReadonlySet<string>>
}

/** A router, or a function that takes one. Without a name, it is any router of the file. */
interface Router {
  file: string
  name?: string
  /** The field with the router that `name` uses. */
  field?: string
}

/** The router on which another one is mounted. */
interface Mount extends Router, Pick<MountPrefix, 'isCopy'> {
  prefix: string
  mounted: Router
}

/** The prefix of all routes of a program. */
type Program = NonNullable<MountPrefix['everywhere']> & { prefix: string }

/** Returns the mounts in a text. Some only mark a line as wiring, and have neither a name nor a module. */
export function mountsIn(text: string, path: string): MountPrefix[] {
  const { id } = languageOf(path)
  return MOUNTS.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text, path))
}

/** Returns the files that mount routers. Tests are excluded, because they may mount them anywhere. */
export const mountingFiles = (run: Run): string[] =>
  [...new Set(mayFit(run, MOUNTS, MOST_FILES))].filter(
    (path) => isSource(path) && roleOf(path, run.config, '') !== 'test',
  )

/** Reads the mounts in `files`. */
export function readMounts(
  run: Run,
  files: readonly string[],
  declared: (file: string) => readonly Pick<EntryDefinition, 'on'>[],
): Mounts {
  const mounts = new Map<string, Mount[]>()
  const mounted = new Map<string, Set<string>>()
  const own = new Map<string, string>()
  const defaults = new Map<string, string>()
  const replaceable = new Set<string>()
  const programs = new Map<string, Program>()
  /** By method. */
  const ofSeveral = new Map<string, Mount[]>()
  const toRead = new Set(files)
  /** By router: the functions that are used as values. */
  const values = new Set<string>()
  const valueCalls: Mount[] = []
  /** The files whose routers are only mounted in comments. */
  const disabled = new Set<string>()
  const routers = routerNames(run)
  const explained = explainPaths(run, routers.homeOf)

  const hasRouter = ({ file, name }: Router): boolean => {
    const routes = declared(file)
    // Without routes, a Go file may have functions that each return another router.
    return routes.length > 0 ? routes.some(({ on }) => on === name) : !!languageOf(file).definitionOf
  }

  const hasOneRouter = (file: string) => !!file && new Set(declared(file).map(({ on }) => on)).size === 1

  function read(file: string, mount: MountPrefix): void {
    const { on, everywhere, name, module, folder, bySubfolder } = mount
    if (module && mount.isDisabled) {
      const router = fileNamed(file, module, run.workingFiles)
      if (router && !isImported(run, router, module, file)) disabled.add(router)
      return
    }
    if (folder !== undefined) {
      const root = join(dirname(file), folder)
      const under = explained(file, mount.prefix, true)
      // `for (const file of files) app.use('/' + nameOf(file), require('./routes/' + file))`
      const named = (path: string) => under.replace(/:\w+/, basename(path).replace(/\..*/, ''))
      for (const path of run.workingFiles)
        if (path.startsWith(`${root}/`) && path !== file)
          put({ file: path }, bySubfolder ? joinPath(under, dirname(path).slice(root.length)) : named(path))
      return
    }
    if (mount.ofValue) {
      const router = { file, name }
      if (name) values.add(keyOf(routers.named(file, name) ?? router))
      else valueCalls.push({ ...routers.on(file, on), prefix: explained(file, mount.prefix, true), mounted: router })
      return
    }
    if (mount.ofSeveral && name) {
      const router = { file, name }
      const prefix = OF_EACH.test(mount.prefix) ? mount.prefix : explained(file, mount.prefix, true)
      const found = { ...routers.on(file, on), prefix, mounted: router }
      addTo(ofSeveral, name.startsWith('.') ? name : memberName(name), found)
      return
    }
    const router = module
      ? moduleAt(run, file, mount)
      : name && name !== on
        ? routers.named(file, name, mount.member)
        : undefined
    const isOwn = on !== undefined && !name && !module
    if (!everywhere && !router && !isOwn) return
    const prefix = explained(file, mount.prefix, true)
    if (everywhere) programs.set(folderOfProgram(run, file), { ...everywhere, prefix })
    if (router) put(router, prefix)
    // It may be a list of routers.
    if (router?.file && mount.isList) toRead.add(router.file)
    else if (isOwn) {
      const key = keyOf({ file: on.startsWith('@') ? '' : file, name: on })
      ;(mount.byDefault ? defaults : own).set(key, prefix)
      if (mount.isReplaceable) replaceable.add(key)
    }

    function put(target: Router, under: string) {
      if (target.file !== file) mounted.set(target.file, (mounted.get(target.file) ?? new Set()).add(file))
      // A mount applies to a single router if that is known, and otherwise to all routes of the file.
      const isMember = mount.member && !hasOneRouter(target.file)
      const isOne = (target.file === file && !module) || isMember || !target.file || hasRouter(target)
      const outer = routers.on(file, on)
      const found = { ...outer, prefix: under, mounted: target, isCopy: mount.isCopy }
      for (const key of isOne ? [keyOf(target)] : [keyOf(target), target.file]) addTo(mounts, key, found)
    }
  }

  for (const file of toRead) for (const mount of run.known(file, mountsIn)) read(file, mount)
  const mountsOf = keeping((key) => differentMounts(mounts.get(key) ?? []))

  const mountsOfSeveral = ({ file, name = '' }: Router): Mount[] => {
    const all = ofSeveral.get(memberName(name)) ?? []
    const near = all.filter((mount) => dirname(mount.file) === dirname(file))
    return differentMounts(near.length > 0 ? near : all).map((mount) =>
      OF_EACH.test(mount.prefix)
        ? { ...mount, prefix: mount.prefix.replace(OF_EACH, (_, field) => pathIn(run.textOf(file), field) ?? '') }
        : mount,
    )
  }

  const mountsOfField = ({ file, field }: Router): Mount[] => {
    if (!field) return []
    const all = ofSeveral.get(`.${field}`) ?? []
    const near = all.filter((mount) => dirname(mount.file) === dirname(file))
    // Other packages can set a field in upper case.
    const isOnly = near.length === 0 && all.length === 1 && /^[A-Z]/.test(field)
    return differentMounts(isOnly ? all : near)
  }

  /** Returns the call that gives a function its router, if all calls of such values agree on the path. */
  const callOfValue = (router: Router): readonly Mount[] => {
    if (!values.has(keyOf(router))) return []
    const others = valueCalls.filter((mount) => keyOf(mount) !== keyOf(router))
    const near = others.filter((mount) => dirname(mount.file) === dirname(router.file))
    const all = near.length > 0 ? near : others
    return all.every(({ prefix }) => prefix === all[0]!.prefix) ? all.slice(0, 1) : []
  }

  /** Returns the paths of a router, with its own prefix. */
  const placesOf = (router: Router, prefix: string, below: readonly Mount[] = []): string[] => {
    const usual = defaults.get(keyOf(router)) ?? ''
    const ofField = mountsOfField(router)
    const named = ofField.length > 0 ? ofField : mountsOf(mounts.has(keyOf(router)) ? keyOf(router) : router.file)
    const ofMethod = named.length > 0 ? named : mountsOfSeveral(router)
    const all = ofMethod.length > 0 ? ofMethod : callOfValue(router)
    if (all.length === 0 || below.length >= MOST_LEVELS) return [joinPath(usual, prefix)]
    return all.flatMap((mount) => {
      if (below.includes(mount)) return joinPath(usual, prefix)
      // A function has the path of the router that it returns.
      const isReturned = router.file === mount.file && router.name?.startsWith(`${mount.name}/`)
      const outer = isReturned ? '' : (own.get(keyOf(mount)) ?? '')
      return placesOf(mount, outer, [...below, mount]).map((start) =>
        joinPath(start, mount.prefix || usual, mount.prefix && replaceable.has(keyOf(router)) ? '' : prefix),
      )
    })
  }
  const programOf = (file: string): Program | undefined => {
    for (let folder = dirname(file); ; folder = dirname(folder)) {
      const program = programs.get(folder)
      if (program || folder === '.') return program
    }
  }
  const pathsOf: RoutePaths = (file, route) => {
    const { root: given, field, on: name, onField, version, isOutsidePrefix, isOnlyMounted } = route
    if (disabled.has(file) && !mounted.has(file)) return []
    // A contract in another file may contain the method, too.
    const root = given.includes('|') ? explained(file, given, true).slice(1).toUpperCase() : given
    if (!root) return []
    const router = { ...routers.on(file, name), field: onField }
    if (isOnlyMounted && !mounts.has(keyOf(router))) return []
    const inner = own.get(keyOf(router)) ?? ''
    const path = explained(file, field)
    // In the router's own file, the paths of routes already include its prefix.
    const isIncluded = router.file === file && `${path}/`.startsWith(`${inner}/`)
    const below = isIncluded ? path.slice(inner.length) : path
    const places = placesOf(router, isIncluded || router.file !== file ? inner : '')
    const whole = new Set(places.map((start) => withGivenPaths(joinPath(start, below))))
    // Without a call that gives the path, a function may add no route at all.
    const paths = [...whole].flatMap((each) => (each.endsWith(GIVEN_PATH) ? [] : each.replace(GIVEN_PATH, '')))
    const program = isOutsidePrefix ? undefined : programOf(file)
    if (!program) return paths.map((path) => ({ root, field: path }))
    const { prefix, except = [], version: sign, defaultVersion = '' } = program
    const chosen = version ?? defaultVersion
    const versioned = chosen && sign !== undefined ? sign + chosen : ''
    return paths.map((path) => ({ root, field: joinPath(except.includes(path) ? '' : prefix, versioned, path) }))
  }
  return { pathsOf, mounted }
}

/** Whether any file except `from` may import a module, which `from` calls `specifier`. */
function isImported(run: Run, module: string, specifier: string, from: string): boolean {
  const name = basename(specifier).replace(/\..*/, '')
  return mayHold(run, { patterns: [name], as: 'text', globs: READER_GLOBS }).some(
    (path) =>
      path !== from && run.known(path, importsOf).some((each) => fileNamed(path, each, run.workingFiles) === module),
  )
}

/**
 * Returns the mounts of a router that add a path. One in another file is rather the same mount, found in another way,
 * and the router's own file is most likely to name the right one.
 */
function differentMounts(all: readonly Mount[]): Mount[] {
  const first = all.find(({ file, mounted }) => file === mounted.file) ?? all[0]
  const found = new Map<string, Mount>()
  for (const mount of all)
    if (
      first &&
      (mount.file === first.file || (mount.isCopy && first.isCopy)) &&
      keyOf(mount.mounted) === keyOf(first.mounted)
    ) {
      const key = `${mount.prefix} ${keyOf(mount)}`
      if (!found.has(key)) found.set(key, mount)
    }
  return [...found.values()]
}

// `for (const orders of controllers) app.use(orders.path, orders.router)`
const OF_EACH = /\|each\.(\w+)\|/

// The prefix of a program may be set in a folder next to its start: `src/config/prefix.ts` for `src/main.ts`.
const START = ['main.ts', 'main.js', 'package.json']

function folderOfProgram({ workingFiles }: Run, file: string): string {
  if (!isScript(file)) return dirname(file)
  for (let folder = dirname(file); folder !== '.'; folder = dirname(folder))
    if (START.some((name) => workingFiles.has(join(folder, name)))) return folder
  return START.some((name) => workingFiles.has(name)) ? '.' : dirname(file)
}

const keyOf = ({ file, name = '' }: Router): string => `${file}#${name}`

interface RouterNames {
  /** Returns the router behind a name; undefined for one of the same file whose prefix the pack has already added. */
  named(file: string, name: string, member?: string): Router | undefined
  /** Returns the router on which the routes and mounts of a file are declared. */
  on(file: string, name: string | undefined): Router
  /** Returns the file that declares a name used in `file`. */
  homeOf(file: string, name: string): string
}

const wordsImported = (text: string) => [...importedWords(text.split('\n'))]

/** Finds routers by name, also through re-exports. */
function routerNames(run: Run): RouterNames {
  const routers = new Map<string, Router>()
  const names = namesOf(run)
  const find = (path: string, name: string, member?: string): Router => {
    const { definitionOf } = languageOf(path)
    if (definitionOf) {
      const found = definitionOf(path, run.textOf(path), name, run.workingFiles)
      return found ? { file: found.file, name: found.fn } : { file: path, name }
    }
    // A fast check: most routers are created in the file that uses them.
    if (!run.known(path, wordsImported).includes(name)) return { file: path, name }
    const found = names.importedBy(path).get(name)
    // `export * as routes from './routes'`, then `app.register(routes.orders)`
    const inModule = found && member !== undefined ? names.meant(path, [name, member]) : undefined
    if (inModule) return { file: inModule.file, name: inModule.fn }
    // `Orders.router` may be in a Python module that is only named like a class.
    if (found && (member === undefined || names.origin(found))) return givenBy(run, found.file, found.fn)
    const file = names.importedFrom(path, name)
    return file ? givenBy(run, file, member ?? requiredName(run.textOf(path), name)) : { file: path, name }
  }
  const at = (file: string, name: string, member?: string) => {
    const key = [file, name, member].join('\0')
    const router =
      routers.get(key) ??
      run.findings.keep(`router ${key}`, () => {
        names.see(file)
        return find(file, name, member)
      })
    routers.set(key, router)
    return router
  }
  return {
    named(file, name, member) {
      if (name.startsWith('@')) return { file: '', name }
      const router = at(file, name, member)
      return languageOf(file).definitionOf && router.file === file ? undefined : router
    },
    on: (file, name) => {
      if (name === undefined) return { file }
      if (name.startsWith('@')) return { file: '', name }
      if (languageOf(file).definitionOf || run.known(file, madeByRequired).includes(name)) return { file, name }
      const [module = '', member] = name.split('.')
      return at(file, module, member)
    },
    homeOf: (file, name) => at(file, languageOf(file).definitionOf ? name : name.replace(/\..*/, '')).file,
  }
}

const MADE = /(?<![\w$.])([\w$.]+)\s*=\s*require\([^()]*\)(?:\.\w+)?\(/g

/** Returns the routers that required functions make: `const router = require('./routers').create()`. */
const madeByRequired = (text: string): string[] =>
  text.includes('require(') ? Array.from(text.matchAll(MADE), ([, name = '']) => name) : []

/** Returns "orders" for `orderRoutes` if the text contains `const { orders: orderRoutes } = require('./routes')`. */
function requiredName(text: string, name: string): string | undefined {
  const listed = `\\{[^{}]*?(?<![\\w$])(?:([\\w$]+)\\s*:\\s*)?${quoted(name)}\\s*(?:,[^{}]*)?\\}\\s*=\\s*(?:await\\s+import|require)\\(`
  const found = new RegExp(listed).exec(text)
  return found ? (found[1] ?? name) : undefined
}

function moduleAt(run: Run, path: string, { module = '', member }: MountPrefix): Router | undefined {
  const file = fileNamed(path, module, run.workingFiles)
  return file ? givenBy(run, file, member) : undefined
}

function givenBy(run: Run, file: string, name = 'default'): Router {
  namesOf(run).see(file)
  const text = run.textOf(file)
  const { own = name } =
    languageOf(file)
      .given?.(text)
      .find((given) => given.name === name) ?? {}
  if (run.known(file, madeByRequired).includes(own)) return { file, name: own }
  const found = namesOf(run).origin({ file, fn: name })
  return found ? { file: found.file, name: found.fn } : { file, name }
}
