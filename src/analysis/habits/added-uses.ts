import { addTo } from '../../../common/group-by.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import { appliesTo, LANGUAGES, languageOf } from '../../packs/registry.ts'
import { isWritten, VENDORED } from '../../packs/shared/project.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import type { ConfigConcern } from '../rules/config.ts'
import { quoteLine } from '../text/lines.ts'
import { isSource } from '../text/source-files.ts'
import { HOLDS_SCRIPT, idOfVariants, type Variant, variantFinder } from './variant-finder.ts'

export type Locations = PatternFinding['locations']

const MOST_QUOTED = 140
/** Returns the `code` of a location. */
export const quoteUse = (line: string): string => quoteLine(line, MOST_QUOTED)

/** Returns the added lines that use each variant. Keys are the indexes of the concern and the variant. */
export function addedUses(
  { reviewed, findings, seeChange }: Run,
  concerns: readonly ConfigConcern[],
): Map<string, Locations> {
  const ways = concerns.flatMap(({ language, variants }, at) =>
    variants.map((variant, nth) => ({ way: `${at} ${nth}`, language, variant })),
  )
  const seeWays = findings.source('ways', () =>
    JSON.stringify([
      ways.map(({ way, language }) => [way, language]),
      idOfVariants(ways.map(({ variant }) => variant)),
    ]),
  )
  const waysFor = new Map(LANGUAGES.map(({ id }) => [id, wayFinder(ways.filter((way) => appliesTo(way, id)))]))
  const waysForAll = wayFinder(ways.filter(({ language }) => !language))
  const found = new Map<string, Locations>()
  for (const file of reviewed.filter(({ path, content }) => !VENDORED.test(path) && !isWritten(content))) {
    const { path } = file
    const find = isSource(path) || HOLDS_SCRIPT.test(path) ? waysFor.get(languageOf(path).id)! : waysForAll
    const places = findings.keep(`ways in ${path}`, () => {
      seeChange(path)
      seeWays('')
      return find(file)
    })
    for (const { way, place } of places) addTo(found, way, place)
  }
  return found
}

function wayFinder(ways: readonly { way: string; variant: Variant }[]) {
  const find = variantFinder(ways.map(({ variant }) => variant))
  return ({ path, content, hunks }: ChangedFile) => {
    const added = hunks.flatMap(({ lines }) => lines.filter(({ t, newNo }) => t === '+' && newNo))
    return find(added.map(({ text }) => text).join('\n'), content).flatMap(({ at, variants }) => {
      const { text, newNo } = added[at]!
      const place = { file: path, line: newNo!, code: quoteUse(text) }
      return variants.map((nth) => ({ way: ways[nth]!.way, place }))
    })
  }
}
