import { LruCache } from '../../base/lru-cache.ts'
import { committedFiles } from '../../git/files/committed-files.ts'
import { isText } from '../../git/files/hidden-text.ts'
import { EXPLAINS, IGNORE, isWritten, VENDORED } from '../../packs/shared/project.ts'
import { roleOf } from '../reading/roles.ts'
import { pathsLike } from '../reading/search.ts'
import { type ConfigConcern, globsOf } from '../rules/config.ts'
import { competes, idOfVariants, SCRIPT_GLOBS, variantFinder } from './variant-finder.ts'

export interface PatternCount {
  /** The number of matching lines. */
  total: number
  /** Sorted by count, highest first. */
  files: { path: string; count: number }[]
  /** Set if the repository doesn't have the variant's library, so its uses are something else. */
  isForeign?: true
}

/** Returns the counts for a concern in the code of a commit, without tests, in the order of its variants. */
export type CountVariants = (concern: ConfigConcern) => PatternCount[]

/** The files that are searched for concerns without a language. */
const CODE = ['ts', 'tsx', 'js', 'jsx', 'mjs', 'cjs', 'py', 'rb', 'go', 'graphql', 'gql', 'sql'].map(
  (extension) => `*.${extension}`,
)

/** Counts all concerns of a language together, when the first of them is requested. */
export function variantCounts(repo: string, commit: string, concerns: readonly ConfigConcern[]): CountVariants {
  return (concern) => {
    const alike = concerns.filter(({ language }) => language === concern.language)
    const all = alike.flatMap(({ variants }) => variants)
    const globs = [...(globsOf(concern) ?? CODE), ...(concern.language === 'typescript' ? SCRIPT_GLOBS : [])]
    const counts = countEach(repo, commit, all, globs)
    const before = alike.slice(0, alike.indexOf(concern)).reduce((sum, { variants }) => sum + variants.length, 0)
    return counts.slice(before, before + concern.variants.length)
  }
}

// By commit, variants and globs. Sizes are in characters of JSON.
const known = new LruCache<PatternCount[]>(8 * 1024 * 1024)

function countEach(
  repo: string,
  commit: string,
  variants: ConfigConcern['variants'],
  globs: readonly string[],
): PatternCount[] {
  const id = idOfVariants(variants)
  const name = [commit, id, ...globs].join('\0')
  const before = known.get(name)
  if (before) return before
  const { paths, isLink, find } = committedFiles(repo, commit)
  const texts = pathsLike(paths, globs).filter((path) => !isLink(path) && isOwnCode(path))
  const manifests = find(pathsLike(paths, ['*package.json']), 'text', (text) => text)
  const isHere = ({ library }: ConfigConcern['variants'][number]) =>
    !library || manifests.some((text) => text.includes(`"${library}"`))
  const count = variantCounter(variants)
  const found = find(texts, `uses of ${id}`, (text, path) =>
    isText(text) && !isWritten(text) ? count(text, path) : [],
  )
  const counts = variants.map((): PatternCount => ({ total: 0, files: [] }))
  for (const [at, uses] of found.entries())
    for (const [nth, count] of uses) {
      counts[nth]!.total += count
      counts[nth]!.files.push({ path: texts[at]!, count })
    }
  for (const [nth, variant] of variants.entries())
    if (!isHere(variant)) counts[nth] = { total: 0, files: [], isForeign: true }
  for (const { files } of counts) files.sort((a, b) => b.count - a.count)
  return known.keep(name, counts, JSON.stringify(counts).length)
}

const TEST_HELPERS = /(?:^|\/)(?:suites?|testutils?|testing|testdata|fixtures|mocks?|fakes?|bench(?:marks?)?)\//

/** Programs for the developers. `src/scripts/` may belong to the application. */
const SCRIPTS = /^(?:(?!(?:app|assets|client|public|src|static|web)\/)[^/]+\/){0,2}scripts\//

/** Whether the code of a file shows and should follow the habits, unlike tests, scripts and copies of libraries. */
export const isOwnCode = (path: string): boolean =>
  ![TEST_HELPERS, SCRIPTS, EXPLAINS, IGNORE, VENDORED].some((other) => other.test(path)) &&
  roleOf(path, { own: [] }, '') !== 'test'

/** Returns a function that counts the lines of a text that use each variant, by its index. Leaves out zero counts. */
function variantCounter(variants: ConfigConcern['variants']): (text: string, path: string) => [number, number][] {
  const find = variantFinder(variants)
  return (text, path) => {
    const counts = new Map<number, number>()
    for (const line of find(text)) for (const nth of line.variants) counts.set(nth, (counts.get(nth) ?? 0) + 1)
    return [...counts].filter(([nth]) => competes(variants[nth]!, path))
  }
}
