import { posix } from 'node:path'
import { type ParseError, parse } from 'jsonc-parser'
import { attempt } from '../../../common/attempt.ts'
import { firstFound } from '../../../common/first-found.ts'
import { asObject, type JsonObject, objectIn } from '../../../common/json-values.ts'
import type { FileList } from '../contract.ts'

type ReadFile = (path: string) => string

const INDEXES = ['index.ts', 'index.tsx', 'index.js', 'index.jsx']
const IN_FOLDER = INDEXES.map((index) => `/${index}`)
const EXTENSIONS = ['', '.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', ...IN_FOLDER]
// Sources come first: changes contain sources, and the package may not have been built.
const CONDITIONS = ['source', 'development', 'import', 'default', 'require', 'node', 'types']

/** The aliases for a folder and its subfolders, except for those with their own configuration. */
type Configuration = {
  aliases: readonly Alias[]
  above: Configuration | undefined
  /**
   * Resolved aliases and package names; '' for those that lead nowhere. An object without a prototype is faster than a
   * map for names that were cut from a text.
   */
  known: Record<string, string>
}
/** `start` is the text before `*`, or else the whole specifier. */
type Alias = { start: string; pattern: boolean; target: string }

/** Resolves relative paths, aliases, and the names of packages in the repository. Reads each configuration once. */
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

  // A file's imports are resolved several times, and its neighbors have many of the same.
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
    // The `#` imports of a manifest usually lead to built files, and the `tsconfig.json` next to it to the sources.
    const aliased = aliasTargets(specifier, nearest)
    const file =
      firstFound(aliased, (target) => existing(target, files)) ??
      firstFound(aliased, (target) => existing(sourceOf(target).slice(1), files)) ??
      packageFile(specifier)
    nearest.known[specifier] = file ?? ''
    return file
  }
}

/** `path` may lack the extension, or have that of the compiled file. */
export function existing(path: string, files: FileList): string | undefined {
  // `./orders/` is a folder, even next to `orders.js`.
  const [base, extensions] = path.endsWith('/') ? [path.slice(0, -1), IN_FOLDER] : [path, EXTENSIONS]
  const source = sourceNextTo(base, files)
  if (source) return source
  for (const extension of extensions) {
    const file = base + extension
    if (files.has(file)) return file
  }
  // Joined paths have no leading "./", so the index file of the root needs its own check.
  return base === '.' ? INDEXES.find((file) => files.has(file)) : undefined
}

/** Returns `orders.ts` for `orders.js`, if both are in the same folder. */
export function sourceNextTo(path: string, files: FileList): string | undefined {
  const compiled = /\.([mc]?)js$/.exec(path)
  if (!compiled) return undefined
  const source = `${path.slice(0, compiled.index)}.${compiled[1]}ts`
  if (files.has(source)) return source
  return !compiled[1] && files.has(`${source}x`) ? `${source}x` : undefined
}

/** `#` imports are also searched in higher folders, other aliases only in the nearest configuration. */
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

/** Returns the longest key first. */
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

/** Allows comments. A broken configuration counts as empty. */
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

/** Returns folders by package name. The root's own manifest doesn't count. */
function packageFolders(files: FileList, manifest: (path: string) => JsonObject): Map<string, string> {
  const folders = new Map<string, string>()
  for (const path of files) {
    if (!path.endsWith('/package.json') || path.includes('node_modules/')) continue
    const { name } = manifest(path)
    if (typeof name === 'string' && name && !folders.has(name)) folders.set(name, posix.dirname(path))
  }
  return folders
}

/** Returns the paths in the order in which to try them. */
function packageTargets(manifest: JsonObject, subpath: string): string[] {
  const exported = attempt(() => exportTarget(manifest.exports, subpath ? `./${subpath}` : '.'))
  const { source, types, typings, module, main } = manifest
  const usual = subpath ? [subpath, `src/${subpath}`] : [source, types, typings, module, main, 'src/index', 'index']
  return [exported, ...usual].filter((target): target is string => typeof target === 'string' && target !== '')
}

/** `key` is "." for the package itself, or "./" and a subpath. */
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

/** Returns the path without an extension. */
const sourceOf = (target: string): string =>
  `/${posix.normalize(target)}`.replace(/\/(?:dist|build|lib|out)\//, '/src/').replace(/\.(?:d\.ts|[mc]?js)$/, '')

/** A replacement string would interpret "$&" in a file's name. */
export const fill = (target: string, rest: string): string => target.replace('*', () => rest)
