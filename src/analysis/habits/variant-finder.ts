import { once, oncePer } from '../../../common/once.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { PatternSearch } from '../../packs/shared/pattern-search.ts'
import type { ConfigConcern } from '../rules/config.ts'
import { NO_CODE_LINE } from '../text/comment-lines.ts'
import { expression } from '../text/expression.ts'

export type Variant = ConfigConcern['variants'][number]

interface UsedLine {
  /** The index of the line. */
  at: number
  /** The indexes of the variants that it uses. */
  variants: readonly number[]
}

/** Returns the lines of a piece of code that use a variant. `file` is the text of the whole file. */
export type VariantFinder = (code: string, file?: string) => UsedLine[]

/** Extensions of other files with scripts. The JavaScript reader is also the default for schemas and styles. */
const SCRIPTS = ['cjs', 'mjs', 'cts', 'mts', 'vue', 'svelte', 'astro']
export const HOLDS_SCRIPT = new RegExp(`\\.(?:${SCRIPTS.join('|')})$`)
/** Includes pages, whose scripts show what is usual, but aren't compared with it themselves. */
export const SCRIPT_GLOBS: readonly string[] = [...SCRIPTS, 'html'].map((extension) => `*.${extension}`)

// The scan and all analyses look for the same variants.
const finders = new LruCache<VariantFinder>(4 * 1024 * 1024)
/** Estimated, in characters. */
const SIZE = 200_000

export function variantFinder(variants: readonly Variant[]): VariantFinder {
  const id = idOfVariants(variants)
  return finders.get(id) ?? finders.keep(id, createFinder(variants), SIZE)
}

function createFinder(variants: readonly Variant[]): VariantFinder {
  const patterns = variants.map(({ ere, texts }, nth) => ({ nth, source: ere, pattern: expression(ere), texts }))
  const search = once(() => new PatternSearch(patterns))
  return (code, file = code) => {
    const counts = oncePer(({ texts }: (typeof patterns)[number]) => texts?.test(file) ?? true)
    return search()
      .possibleLines(code)
      .flatMap(({ at, text, patterns }) => {
        const used = patterns.filter((each) => each.pattern.test(text) && counts(each))
        return used.length > 0 && !NO_CODE_LINE.test(text) ? { at, variants: used.map(({ nth }) => nth) } : []
      })
  }
}

/** Whether other uses in the file matter: elsewhere, the variant also has other purposes. */
export const competes = ({ competesIn }: Variant, path: string): boolean => competesIn?.test(path) ?? true

/** Identifies the parts of the variants that determine where they are found. */
export const idOfVariants = (variants: readonly Variant[]): string =>
  JSON.stringify(variants.map(({ ere, texts, competesIn }) => [ere, texts?.source, competesIn?.source]))
