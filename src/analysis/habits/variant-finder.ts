import type { ConfigConcern } from '../rules/config.ts'
import { NO_CODE_LINE } from '../text/comment-lines.ts'
import { anyOf, expression } from '../text/expression.ts'

type Variant = ConfigConcern['variants'][number]

/** Returns a function for a file, which in turn returns the indexes of the variants that a line of code uses. */
export type VariantFinder = (text: string) => (line: string) => number[]

const NONE: number[] = []

/** Extensions of other files with scripts. The JavaScript reader is also the default for schemas and styles. */
const SCRIPTS = ['cjs', 'mjs', 'cts', 'mts', 'vue', 'svelte', 'astro']
export const HOLDS_SCRIPT = new RegExp(`\\.(?:${SCRIPTS.join('|')})$`)
/** Includes pages, whose scripts show what is usual, but aren't compared with it themselves. */
export const SCRIPT_GLOBS: readonly string[] = [...SCRIPTS, 'html'].map((extension) => `*.${extension}`)

/** Tries a combined pattern first, because there are about sixty patterns, and few lines use any variant. */
export function variantFinder(variants: readonly Variant[]): VariantFinder {
  const patterns = variants.map(({ ere }) => expression(ere))
  const isAny = anyOf(patterns)
  return (text) => {
    const counting = new Map<number, boolean>()
    const counts = (nth: number) => {
      const known = counting.get(nth) ?? variants[nth]!.texts?.test(text) ?? true
      counting.set(nth, known)
      return known
    }
    return (line) =>
      isAny(line) && !NO_CODE_LINE.test(line)
        ? patterns.flatMap((pattern, nth) => (pattern.test(line) && counts(nth) ? nth : []))
        : NONE
  }
}

/** Whether other uses in the file matter: elsewhere, the variant also has other purposes. */
export const competes = ({ competesIn }: Variant, path: string): boolean => competesIn?.test(path) ?? true

/** Identifies the parts of the variants that determine where they are found. */
export const idOfVariants = (variants: readonly Variant[]): string =>
  JSON.stringify(variants.map(({ ere, texts, competesIn }) => [ere, texts?.source, competesIn?.source]))
