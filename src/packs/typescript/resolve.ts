import { posix } from 'node:path'
import { type ParseError, parse } from 'jsonc-parser'
import { attempt } from '../../../common/attempt.ts'
import { firstFound } from '../../../common/first-found.ts'
import { asObject, type JsonObject, objectIn } from '../../../common/json-values.ts'
import type { FileList } from '../contract.ts'

type ReadFile = (path: string) => string

const INDEXES = ['index.ts', 'index.tsx', 'index.js', 'index.jsx']
const EXTENSIONS = ['', '.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', ...INDEXES.map((index) => `/${index}`)]
// What stands for the source comes first: a change shows sources, and nothing may have been built.
const CONDITIONS = ['source', 'development', 'import', 'default', 'require', 'node', 'types']

/** The aliases that hold in a folder and below, until a folder further down has a configuration of its own. */
type Configuration = {
  aliases: readonly Alias[]
  above: Configuration | undefined
  /**
   * Where aliases and package names led from here, '' for nowhere: the same ones stand in file after file. A record without
   * a prototype, which finds names cut from a text faster than a map.
   */
  known: Record<string, string>
}
/** `start` ends before the `*` of a pattern; without one the whole specifier has to be `start`. */
type Alias = { start: string; pattern: boolean; target: string }

/**
 * Tells where module specifiers lead among the files of one repository: by a relative path, by an alias, or by the name
 * of a package that lives in it. It reads each manifest and tsconfig file once, with `read`.
 */
export function createResolver(
  files: FileList,
  read: ReadFile,
): (path: string, specifier: string) => string | undefined {
  const manifests = new Map<string, JsonObject>()
  const configurations = new Map<string, Configuration>()
  let packages: ReadonlyMap<string, string> | undefined

  const manifest = (path: string): JsonObject => {
    const known = manifests.get(path) ?? objectIn(read(path))
    manifests.set(path, known)
    return known
  }

  const configurationOf = (folder: string): Configuration => {
    const known = configurations.get(folder)
    if (known) return known
    const above = folder === '.' ? undefined : configurationOf(posix.dirname(folder))
    const [packageJson, tsconfig] = [posix.join(folder, 'package.json'), posix.join(folder, 'tsconfig.json')]
    const aliases = [
      ...(files.has(packageJson) ? aliasesIn(folder, asObject(manifest(packageJson).imports)) : []),
      ...(files.has(tsconfig) ? aliasesIn(folder, tsconfigPaths(read(tsconfig))) : []),
    ]
    const inherits = above && !files.has(packageJson) && !files.has(tsconfig)
    const nearest = inherits ? above : { aliases, above, known: Object.create(null) }
    configurations.set(folder, nearest)
    return nearest
  }

  const packageFile = (specifier: string): string | undefined => {
    packages ??= packageFolders(files, manifest)
    const [, name = '', subpath = ''] = /^(@[^/]*\/[^/]*|[^/]*)\/?(.*)$/s.exec(specifier) ?? []
    const folder = packages.get(name)
    if (folder === undefined) return undefined
    for (const target of packageTargets(manifest(`${folder}/package.json`), subpath)) {
      const file = existing(posix.join(folder, target), files) ?? existing(posix.join(folder, sourceOf(target)), files)
      if (file) return file
    }
    return undefined
  }

  // A file's imports are asked for several times, and those beside it have many of the same.
  const relative = new Map<string, Record<string, string>>()
  const fileBeside = (folder: string, specifier: string): string | undefined => {
    const known = relative.get(folder) ?? Object.create(null)
    relative.set(folder, known)
    known[specifier] ??= existing(posix.join(folder, specifier), files) ?? ''
    return known[specifier] || undefined
  }

  return (path, specifier) => {
    const folder = posix.dirname(path)
    if (specifier.startsWith('.')) return fileBeside(folder, specifier)
    const nearest = configurationOf(folder)
    const known = nearest.known[specifier]
    if (known !== undefined) return known || undefined
    // A manifest's `#` imports mostly lead to what is built, and a tsconfig beside it to the sources.
    const aliased = aliasTargets(specifier, nearest)
    const file =
      firstFound(aliased, (target) => existing(target, files)) ??
      firstFound(aliased, (target) => existing(sourceOf(target).slice(1), files)) ??
      packageFile(specifier)
    nearest.known[specifier] = file ?? ''
    return file
  }
}

/** The file that a module path names, also when it is written as the file it is compiled to. */
export function existing(path: string, files: FileList): string | undefined {
  const base = path.endsWith('/') ? path.slice(0, -1) : path
  for (const extension of EXTENSIONS) {
    const file = base + extension
    if (files.has(file)) return file
  }
  // Joined paths have no leading "./", so the root's own index file needs a look of its own.
  if (base === '.') return INDEXES.find((file) => files.has(file))
  const compiled = /\.([mc]?)js$/.exec(base)
  if (!compiled) return undefined
  const source = `${base.slice(0, compiled.index)}.${compiled[1]}ts`
  if (files.has(source)) return source
  return !compiled[1] && files.has(`${source}x`) ? `${source}x` : undefined
}

/** A manifest's `#` import is looked for further up too; of the others only the nearest configuration is asked. */
function aliasTargets(specifier: string, nearest: Configuration): string[] {
  const found: string[] = []
  for (let at: Configuration | undefined = nearest; at; at = specifier.startsWith('#') ? at.above : undefined) {
    for (const { start, pattern, target } of at.aliases) {
      if (pattern && specifier.startsWith(start))
        found.push(posix.normalize(fill(target, specifier.slice(start.length))))
      else if (specifier === start) found.push(target)
    }
  }
  return found
}

/** The longest keys come first. */
function aliasesIn(folder: string, table: JsonObject): Alias[] {
  const keys = Object.keys(table).sort((a, b) => b.length - a.length)
  return keys.flatMap((key) => {
    const value = table[key]
    const { default: byDefault, import: imported, node } = asObject(value)
    const target = [value, byDefault, imported, node].find((choice) => typeof choice === 'string')
    const pattern = key.endsWith('*')
    return target ? [{ start: pattern ? key.slice(0, -1) : key, pattern, target: posix.join(folder, target) }] : []
  })
}

/** Reads a configuration that may hold comments; a broken one says nothing. */
export function readConfig(text: string): JsonObject {
  const errors: ParseError[] = []
  const config = attempt(() => parse(text, errors, { allowTrailingComma: true }))
  return errors.length ? {} : asObject(config)
}

function tsconfigPaths(text: string): JsonObject {
  const { baseUrl = '.', paths } = asObject(readConfig(text).compilerOptions)
  if (typeof baseUrl !== 'string') return {}
  const targets = Object.entries(asObject(paths)).map(([key, value]) => {
    const target = Array.isArray(value) ? value[0] : value
    return [key, typeof target === 'string' ? posix.join(baseUrl, target) : undefined]
  })
  return Object.fromEntries(targets)
}

/** Folders by the names of the packages in them. The root's own manifest names no part of the repository. */
function packageFolders(files: FileList, manifest: (path: string) => JsonObject): Map<string, string> {
  const folders = new Map<string, string>()
  for (const path of files) {
    if (!path.endsWith('/package.json') || path.includes('node_modules/')) continue
    const { name } = manifest(path)
    if (typeof name === 'string' && name && !folders.has(name)) folders.set(name, posix.dirname(path))
  }
  return folders
}

/** Where a package may keep what a specifier asks for, in the order to look. */
function packageTargets(manifest: JsonObject, subpath: string): string[] {
  const exported = attempt(() => exportTarget(manifest.exports, subpath ? `./${subpath}` : '.'))
  const { source, types, typings, module, main } = manifest
  const usual = subpath ? [subpath, `src/${subpath}`] : [source, types, typings, module, main, 'src/index', 'index']
  return [exported, ...usual].filter((target): target is string => typeof target === 'string' && target !== '')
}

/** The target that a manifest's `exports` give for a key: "." for the package itself, or "./" and a subpath. */
export function exportTarget(exports: unknown, key: string): string | undefined {
  if (typeof exports === 'string') return key === '.' ? exports : undefined
  if (Array.isArray(exports)) return firstFound(exports, (each) => exportTarget(each, key))
  const table = asObject(exports)
  const keys = Object.keys(table)
  if (!keys.some((each) => each.startsWith('.'))) return key === '.' ? chosen(table) : undefined
  if (Object.hasOwn(table, key)) return chosen(table[key])
  const patterns = keys.filter((each) => each.includes('*')).sort((a, b) => b.length - a.length)
  return firstFound(patterns, (pattern) => {
    const star = pattern.indexOf('*')
    const end = pattern.slice(star + 1)
    if (key.length < pattern.length - 1 || !key.startsWith(pattern.slice(0, star)) || !key.endsWith(end))
      return undefined
    const target = chosen(table[pattern])
    return target && fill(target, key.slice(star, key.length - end.length))
  })
}

function chosen(value: unknown): string | undefined {
  if (typeof value === 'string') return value
  if (Array.isArray(value)) return firstFound(value, chosen)
  if (typeof value !== 'object' || value === null) return undefined
  return firstFound(CONDITIONS, (condition) => chosen((value as JsonObject)[condition]))
}

/** The source of a built file, without its extension. */
const sourceOf = (target: string): string =>
  `/${posix.normalize(target)}`.replace(/\/(?:dist|build|lib|out)\//, '/src/').replace(/\.(?:d\.ts|[mc]?js)$/, '')

/** A function, since a replacement text would read "$&" in a file's name. */
export const fill = (target: string, rest: string): string => target.replace('*', () => rest)
