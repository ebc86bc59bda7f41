import { countEachAtBase } from '../../git/committed-lines.ts'
import { COUNT_GLOBS, type PatternCount } from '../../git/grep.ts'
import { type ConfigConcern, globsOf } from '../reading/config.ts'
import { expression } from '../reading/expression.ts'

/** How often the code of a commit has each variant of a concern, in the variants' order. */
export type CountVariants = (concern: ConfigConcern) => PatternCount[]

/** Counts the variants of all concerns of a language at once, when the first of them is asked for. */
export function variantCounts(repo: string, commit: string, concerns: readonly ConfigConcern[]): CountVariants {
  return (concern) => {
    const alike = concerns.filter(({ language }) => language === concern.language)
    const patterns = alike.flatMap(({ variants }) => variants.map(({ ere }) => expression(ere)))
    const counts = countEachAtBase(repo, commit, patterns, globsOf(concern) ?? COUNT_GLOBS)
    const before = alike.slice(0, alike.indexOf(concern)).reduce((sum, { variants }) => sum + variants.length, 0)
    return counts.slice(before, before + concern.variants.length)
  }
}
