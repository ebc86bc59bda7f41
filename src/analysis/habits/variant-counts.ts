import { LruCache } from '../../base/lru-cache.ts'
import { committedFiles } from '../../git/files/committed-files.ts'
import { isText } from '../../git/files/hidden-text.ts'
import { pathsLike } from '../reading/search.ts'
import { type ConfigConcern, globsOf } from '../rules/config.ts'
import { anyOf, expression } from '../text/expression.ts'

export interface PatternCount {
  /** The number of matching lines. */
  total: number
  /** Sorted by count, highest first. */
  files: { path: string; count: number }[]
}

/** Returns the counts for a concern in the code of a commit, in the order of its variants. */
export type CountVariants = (concern: ConfigConcern) => PatternCount[]

/** The files that are searched for concerns without a language. */
const CODE = ['ts', 'tsx', 'js', 'jsx', 'mjs', 'cjs', 'py', 'rb', 'go', 'graphql', 'gql', 'sql'].map(
  (extension) => `*.${extension}`,
)

/** Counts all concerns of a language together, when the first of them is requested. */
export function variantCounts(repo: string, commit: string, concerns: readonly ConfigConcern[]): CountVariants {
  return (concern) => {
    const alike = concerns.filter(({ language }) => language === concern.language)
    const patterns = alike.flatMap(({ variants }) => variants.map(({ ere }) => expression(ere)))
    const counts = countEach(repo, commit, patterns, globsOf(concern) ?? CODE)
    const before = alike.slice(0, alike.indexOf(concern)).reduce((sum, { variants }) => sum + variants.length, 0)
    return counts.slice(before, before + concern.variants.length)
  }
}

// By commit, patterns and globs. Sizes are in characters of JSON.
const known = new LruCache<PatternCount[]>(8 * 1024 * 1024)

function countEach(
  repo: string,
  commit: string,
  patterns: readonly RegExp[],
  globs: readonly string[],
): PatternCount[] {
  const sources = JSON.stringify(patterns.map(({ source }) => source))
  const name = [commit, sources, ...globs].join('\0')
  const before = known.get(name)
  if (before) return before
  const { paths, isLink, find } = committedFiles(repo, commit)
  const texts = pathsLike(paths, globs).filter((path) => !isLink(path))
  const count = matchCounter(patterns)
  const found = find(texts, `lines like ${sources}`, (text) => (isText(text) ? count(text) : []))
  const counts = patterns.map((_, nth) => {
    const files = found.flatMap((counts, at) =>
      counts.flatMap(([pattern, count]) => (pattern === nth ? { path: texts[at]!, count } : [])),
    )
    const total = files.reduce((sum, { count }) => sum + count, 0)
    return { total, files: files.sort((a, b) => b.count - a.count) }
  })
  return known.keep(name, counts, JSON.stringify(counts).length)
}

/** Returns a function that counts the matching lines of a text, by the pattern's index. Zero counts are left out. */
function matchCounter(patterns: readonly RegExp[]): (text: string) => [pattern: number, count: number][] {
  const isAny = anyOf(patterns)
  return (text) => {
    const counts = new Map<number, number>()
    for (const line of text.split('\n'))
      if (isAny(line))
        for (const [nth, pattern] of patterns.entries())
          if (pattern.test(line)) counts.set(nth, (counts.get(nth) ?? 0) + 1)
    return [...counts]
  }
}
