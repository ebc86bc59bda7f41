import { posix } from 'node:path'
import { asObject } from '../../../common/json-values.ts'
import type { FileList } from '../contract.ts'
import { existing, fill, readConfig } from './resolve.ts'

interface Alias {
  /** The text before the `*` of a pattern, or the whole alias. */
  start: string
  isPattern: boolean
  target: string
}

/** The default aliases of frameworks, relative to the package's folder. */
const BY_CUSTOM: readonly [start: string, targets: readonly string[]][] = [
  ['$lib/', ['src/lib/*']],
  ['~/', ['*', 'src/*', 'app/*']],
  ['@/', ['*', 'src/*', 'app/*']],
]
const MOST_CONFIGURATIONS = 10

/**
 * Resolves aliases from configurations that the package's own one extends or references, or from the conventions of its
 * framework.
 */
export function createInheritedAliases(
  files: FileList,
  read: (path: string) => string,
): (path: string, specifier: string) => string | undefined {
  const packages = new Map<string, (specifier: string) => string | undefined>()

  /** Uses the nearest folder with a configuration. */
  const aliasesAt = (folder: string): ((specifier: string) => string | undefined) => {
    const known = packages.get(folder)
    if (known) return known
    const [own = ''] = ['tsconfig.json', 'jsconfig.json', 'package.json']
      .map((name) => posix.join(folder, name))
      .filter((path) => files.has(path))
    const found =
      own || folder === '.'
        ? lookUp([...configured(own), ...customary(folder)], files)
        : aliasesAt(posix.dirname(folder))
    packages.set(folder, found)
    return found
  }

  function configured(start: string): Alias[] {
    const paths = new Set([start])
    const aliases: Alias[] = []
    for (const path of paths) {
      const config = readConfig(read(path))
      const folder = posix.dirname(path)
      aliases.push(...aliasesOf(config, folder))
      const references = [config.references].flat().map((each) => asObject(each).path)
      for (const other of [config.extends, references].flat(2)) {
        if (typeof other !== 'string' || !other.startsWith('.') || paths.size >= MOST_CONFIGURATIONS) continue
        const next = posix.join(folder, other)
        paths.add([next, `${next}.json`, `${next}/tsconfig.json`].find((each) => files.has(each)) ?? start)
      }
    }
    return aliases
  }

  return (path, specifier) => (specifier.startsWith('.') ? undefined : aliasesAt(posix.dirname(path))(specifier))
}

function aliasesOf(config: ReturnType<typeof readConfig>, folder: string): Alias[] {
  const { baseUrl, paths } = asObject(config.compilerOptions)
  const from = posix.join(folder, typeof baseUrl === 'string' ? baseUrl : '.')
  const listed = Object.entries(asObject(paths)).flatMap(([key, value]) =>
    [value].flat().flatMap((target) => (typeof target === 'string' ? aliasTo(key, posix.join(from, target)) : [])),
  )
  return typeof baseUrl === 'string' ? [...listed, aliasTo('*', `${from}/*`)] : listed
}

const customary = (folder: string): Alias[] =>
  BY_CUSTOM.flatMap(([start, targets]) => targets.map((target) => aliasTo(`${start}*`, posix.join(folder, target))))

const aliasTo = (key: string, target: string): Alias => ({
  start: key.replace(/\*.*$/, ''),
  isPattern: key.includes('*'),
  target,
})

function lookUp(aliases: readonly Alias[], files: FileList): (specifier: string) => string | undefined {
  // Many files contain the same specifiers.
  const known = new Map<string, string | undefined>()
  return (specifier) => {
    if (known.has(specifier)) return known.get(specifier)
    let file: string | undefined
    for (const { start, isPattern, target } of aliases) {
      if (!(isPattern ? specifier.startsWith(start) : specifier === start)) continue
      file = existing(posix.normalize(fill(target, specifier.slice(start.length))), files)
      if (file) break
    }
    known.set(specifier, file)
    return file
  }
}
