import { dirname, join } from 'node:path/posix'
import { addTo } from '../../../common/group-by.ts'
import { keeping } from '../../../common/once.ts'
import type { EntryDefinition, MountPrefix } from '../../packs/contract.ts'
import { appliesTo, languageOf, MOUNTS } from '../../packs/registry.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { importedWords } from '../calls/import-lines.ts'
import { namesOf } from '../calls/names.ts'
import { roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { mayFit } from '../reading/search.ts'
import { isScript, isSource } from '../text/source-files.ts'
import { explainPaths } from './path-names.ts'

const MOST_FILES = 200
const MOST_LEVELS = 6

/**
 * Returns the methods and full paths with which clients call a route. There are several if a router is mounted more than
 * once.
 */
export type RoutePaths = (
  file: string,
  route: Pick<EntryDefinition, 'root' | 'field' | 'on' | 'isOnlyMounted'>,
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
}

/** The router on which another one is mounted. */
interface Mount extends Router {
  prefix: string
  mounted: Router
}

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
  /** The prefixes of programs, by folder. */
  const programs = new Map<string, string>()
  /** The routers whose routes are listed, by folder. */
  const listed = new Map<string, string>()
  const routers = routerNames(run)
  const explained = explainPaths(run, routers.homeOf)

  const hasRouter = ({ file, name }: Router): boolean => declared(file).some(({ on }) => on === name)

  const hasOneRouter = (file: string) => !!file && new Set(declared(file).map(({ on }) => on)).size === 1

  function read(file: string, mount: MountPrefix): void {
    const { on, everywhere, name, member, isList } = mount
    if (isList && on) listed.set(dirname(file), on)
    const router = name && name !== on ? routers.named(file, name, member) : undefined
    const isOwn = on !== undefined && !name
    if (!everywhere && !router && !isOwn) return
    const prefix = explained(file, mount.prefix, true)
    if (everywhere) programs.set(folderOfProgram(run, file), prefix)
    if (router) put(router, prefix)
    else if (isOwn) own.set(keyOf({ file: on.startsWith('@') ? '' : file, name: on }), prefix)

    function put(target: Router, under: string) {
      if (target.file !== file) mounted.set(target.file, (mounted.get(target.file) ?? new Set()).add(file))
      // A mount applies to a single router if that is known, and otherwise to all routes of the file.
      const isMember = member && !hasOneRouter(target.file)
      const isOne = target.file === file || isMember || !target.file || hasRouter(target)
      const outer = routers.on(file, on)
      const found = { ...outer, prefix: under, mounted: target }
      for (const key of isOne ? [keyOf(target)] : [keyOf(target), target.file]) addTo(mounts, key, found)
    }
  }

  for (const file of files) for (const mount of run.known(file, mountsIn)) read(file, mount)
  const mountsOf = keeping((key) => differentMounts(mounts.get(key) ?? []))

  /** Returns the paths of a router, with its own prefix. */
  const placesOf = (router: Router, prefix: string, below: readonly Mount[] = []): string[] => {
    const all = mountsOf(mounts.has(keyOf(router)) ? keyOf(router) : router.file)
    if (all.length === 0 || below.length >= MOST_LEVELS) return [joinPath(prefix)]
    return all.flatMap((mount) => {
      if (below.includes(mount)) return joinPath(prefix)
      const outer = own.get(keyOf(mount)) ?? ''
      return placesOf(mount, outer, [...below, mount]).map((start) => joinPath(start, mount.prefix, prefix))
    })
  }
  const prefixOf = (file: string): string => {
    for (let folder = dirname(file); ; folder = dirname(folder)) {
      const prefix = programs.get(folder)
      if (prefix !== undefined || folder === '.') return prefix ?? ''
    }
  }
  const pathsOf: RoutePaths = (file, route) => {
    const { root: given, field, on: name, isOnlyMounted } = route
    // A contract in another file may contain the method, too.
    const root = given.includes('|') ? explained(file, given, true).slice(1).toUpperCase() : given
    if (!root) return []
    if ([...listed].some(([folder, on]) => on === name && file.startsWith(`${folder}/`))) return []
    const router = routers.on(file, name)
    if (isOnlyMounted && !mounts.has(keyOf(router))) return []
    const inner = own.get(keyOf(router)) ?? ''
    const path = explained(file, field)
    // In the router's own file, the paths of routes already include its prefix.
    const isIncluded = router.file === file && `${path}/`.startsWith(`${inner}/`)
    const below = isIncluded ? path.slice(inner.length) : path
    const places = placesOf(router, isIncluded || router.file !== file ? inner : '')
    const prefix = prefixOf(file)
    const paths = new Set(places.map((start) => joinPath(prefix, start, below)))
    return Array.from(paths, (path) => ({ root, field: path }))
  }
  return { pathsOf, mounted }
}

/**
 * Returns the mounts of a router that add a path. One in another file is rather the same mount, found in another way,
 * and the router's own file is most likely to name the right one.
 */
function differentMounts(all: readonly Mount[]): Mount[] {
  const first = all.find(({ file, mounted }) => file === mounted.file) ?? all[0]
  const found = new Map<string, Mount>()
  for (const mount of all)
    if (first && mount.file === first.file && keyOf(mount.mounted) === keyOf(first.mounted)) {
      const key = `${mount.prefix} ${keyOf(mount)}`
      if (!found.has(key)) found.set(key, mount)
    }
  return [...found.values()]
}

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
  /** Returns the router behind a name. With an "@" at the start, it is the same router in all files. */
  named(file: string, name: string, member?: string): Router
  /** Returns the router on which the routes and mounts of a file are declared. */
  on(file: string, name: string | undefined): Router
  /** Returns the file that declares a name used in `file`. */
  homeOf(file: string, name: string): string
}

const wordsImported = (text: string) => [...importedWords(text.split('\n'))]

/** Finds routers by name, also through re-exports. */
function routerNames(run: Run): RouterNames {
  const names = namesOf(run)
  const find = (path: string, name: string, member?: string): Router => {
    // A fast check: most routers are created in the file that uses them.
    if (!run.known(path, wordsImported).includes(name)) return { file: path, name }
    const found = names.importedBy(path).get(name)
    // `export * as groups from './groups'`, then `api.add(groups.Orders)`
    const inModule = found && member !== undefined ? names.meant(path, [name, member]) : undefined
    const router = inModule ?? (found && (names.origin(found) ?? found))
    return router ? { file: router.file, name: router.fn } : { file: path, name }
  }
  const routers = keeping((key): Router => {
    const [file = '', name = '', member] = key.split('\0')
    return run.findings.keep(`router ${key}`, () => {
      names.see(file)
      return find(file, name, member)
    })
  })
  const named: RouterNames['named'] = (file, name, member) =>
    name.startsWith('@') ? { file: '', name } : routers([file, name, ...(member ? [member] : [])].join('\0'))
  return {
    named,
    on: (file, name) => (name === undefined ? { file } : named(file, name)),
    homeOf: (file, name) => named(file, name.replace(/\..*/, '')).file,
  }
}
