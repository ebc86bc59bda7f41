import { join } from 'node:path/posix'
import { LruCache } from '../../base/lru-cache.ts'
import { textHash } from '../../base/text-hash.ts'
import { blobText, textsAt } from './texts-at.ts'
import { treeAt } from './tree.ts'

/** Returns the results in the order of `paths`. They must be plain data that depends only on text and path. */
export type FindIn = <T>(
  paths: readonly string[],
  /** Identifies the reading in the cache. */
  name: string,
  reading: (text: string, path: string) => T,
) => T[]

/** Empty if the commit doesn't exist. */
export interface CommittedFiles {
  /** In git's order. */
  readonly paths: readonly string[]
  isLink(path: string): boolean
  filter(paths: readonly string[], test: (text: string) => boolean): string[]
  /** Cached for all commits with the same file. A link is read as the file that it points to. */
  readonly find: FindIn
}

// Limits the texts in memory.
const TEXTS_AT_ONCE = 500

// By blob id, reading and path, in characters of JSON.
const known = new LruCache<unknown>(24 * 1024 * 1024)

export function committedFiles(repo: string, commit: string): CommittedFiles {
  const tree = treeAt(repo, commit)
  if (!tree) return { paths: [], isLink: () => false, filter: () => [], find: () => [] }
  const targets = new Map(
    Array.from(textsAt(repo, commit, tree.links), ([path, target]) => [path, join(path, '..', target)]),
  )
  const fileOf = (path: string) => targets.get(path) ?? path

  /** Yields the texts in any order: those that git has to unpack come last. */
  function* read(paths: readonly string[]): Generator<[path: string, text?: string]> {
    const packed: string[] = []
    for (const path of paths) {
      const blob = tree?.get(fileOf(path))
      const text = blob && blobText(repo, fileOf(path), blob)
      if (blob && text === undefined) packed.push(path)
      else yield [path, text]
    }
    for (let at = 0; at < packed.length; at += TEXTS_AT_ONCE) {
      const some = packed.slice(at, at + TEXTS_AT_ONCE)
      const texts = textsAt(repo, commit, some.map(fileOf))
      for (const path of some) yield [path, texts.get(fileOf(path))]
    }
  }

  function find<T>(paths: readonly string[], name: string, reading: (text: string, path: string) => T): T[] {
    // Some names contain all rules of a repository.
    const id = textHash(name)
    const found = new Map(paths.map((path) => [path, known.get(keyOf(path, id))]))
    for (const [path, text] of read(paths.filter((path) => found.get(path) === undefined))) {
      // A substring would keep the whole text in memory.
      const json = JSON.stringify(reading(text ?? '', path))
      const value: unknown = JSON.parse(json)
      found.set(path, value)
      if (text !== undefined) known.keep(keyOf(path, id), value, json.length)
    }
    return paths.map((path) => found.get(path) as T)
  }

  const keyOf = (path: string, id: string) => `${tree.get(fileOf(path))} ${id} ${path}`
  return {
    paths: [...tree.keys()],
    isLink: (path) => tree.links.has(path),
    filter(paths, test) {
      const passing = new Set<string>()
      for (const [path, text = ''] of read(paths)) if (test(text)) passing.add(path)
      return paths.filter((path) => passing.has(path))
    },
    find,
  }
}
