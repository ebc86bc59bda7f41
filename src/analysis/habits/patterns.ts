import type { AgentRule } from '../../../common/records/atlas.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import { fileId } from '../reading/map.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import type { ConfigConcern } from '../rules/config.ts'
import { addedUses } from './added-uses.ts'
import { newDependencies } from './dependencies.ts'
import { otherRegistries } from './registries.ts'
import { citedRules, isInScope, judgedByRules, judgedByStances, stancesOn } from './stances.ts'
import { checkStructure, type UntitledFinding } from './structure.ts'
import { patternTitle } from './titles.ts'
import { editedCode, judgedByHabit, MANY, oldCode, replacesUsual, type Use } from './usual-ways.ts'
import { isOwnCode, variantCounts } from './variant-counts.ts'
import { competes } from './variant-finder.ts'

/** Compares the change with the repository's habits and rules, and flags files on the map that don't follow them. */
export function checkPatterns(run: Run): PatternFinding[] {
  const found: UntitledFinding[] = [
    ...checkConcerns(run),
    ...newDependencies(run),
    ...otherRegistries(run),
    ...checkStructure(run.reviewed, run.baseFiles),
  ]
  const findings = found.map(({ kw, ...finding }): PatternFinding => {
    const judged = kw ? { ...finding, ...judgedByRules(finding, kw, run.rules) } : finding
    return { ...judged, title: patternTitle(judged) }
  })
  for (const { id, verdict, locations } of findings)
    for (const { file } of verdict === 'follows' ? [] : locations) {
      const node = run.nodes.get(fileId(file))
      if (node?.type !== 'file') continue
      node.flags ??= []
      node.flags.push(id)
    }
  return findings
}

function checkConcerns(run: Run): UntitledFinding[] {
  const { repo, commit, rules, report } = run
  const { concerns } = run.config
  const countsOf = variantCounts(repo, commit, concerns)
  const found = addedUses(run, concerns)
  const old = { isEdited: editedCode(run), isOld: oldCode(run), isReplaced: replacesUsual(run) }
  return concerns.flatMap((concern, at) => {
    const places = concern.variants.map((_, nth) => found.get(`${at} ${nth}`) ?? [])
    const isUsed = places.some((locations) => locations.length > 0)
    const counts = isUsed ? countsOf(concern) : []
    const uses = counts.map((count, n): Use => {
      const variant = concern.variants[n]!
      const isOther = count.isForeign && !run.files.some((file) => dependsOn(file, variant.library!))
      return { variant, locations: isOther ? [] : places[n]!, count }
    })
    const rivals = uses.filter(({ variant }) => !variant.isOnlyCounted)
    const isKnown = uses.some(
      ({ variant: { isOnlyCounted, module }, count, locations }) =>
        (isOnlyCounted && count.total > 0) ||
        (module && locations.length > 0 && run.baseFiles.some((path) => module.test(path))),
    )
    // Code in another language may do it, too.
    const isElsewhere = () =>
      concerns.some((other) => other.id === concern.id && countsOf(other).some(({ total }) => total > 0))
    report({ step: 3, done: at + 1, total: concerns.length })
    return uses
      .flatMap((use) => findingOf(concern, use, rivals, rules, old) ?? [])
      .filter(({ verdict }) => verdict !== 'first' || !(isKnown || isElsewhere()))
  })
}

const dependsOn = ({ path, content }: ChangedFile, library: string): boolean =>
  path.endsWith('package.json') && content.includes(`"${library}"`)

interface OldCode {
  isEdited: ReturnType<typeof editedCode>
  isOld: ReturnType<typeof oldCode>
  isReplaced: ReturnType<typeof replacesUsual>
}

/** Returns undefined if the change doesn't use the variant, or only where it has other purposes. */
function findingOf(
  concern: ConfigConcern,
  use: Use,
  uses: readonly Use[],
  allRules: readonly AgentRule[],
  { isEdited, isOld, isReplaced }: OldCode,
): UntitledFinding | undefined {
  const { variant, locations } = use
  if (locations.length === 0) return undefined
  const competing = variant.isOnlyCounted
    ? []
    : locations.filter(({ file }) => competes(variant, file) && isOwnCode(file))
  const added = competing.filter((location) => !isEdited(location, variant))
  const fresh = added.filter((location) => !isOld(location, use, uses))
  const compared = competing.length > 0 ? judgedByHabit(concern, { ...use, locations: fresh }, uses) : undefined
  const isOther = compared?.verdict === 'new' || compared?.verdict === 'rare'
  const habit = isOther && isReplaced(uses) ? undefined : compared
  const rules = allRules.filter((rule) => isInScope(rule, locations))
  const stances = stancesOn(concern, variant, rules, locations)
  const all = uses.reduce((sum, { count }) => sum + count.total, 0)
  const isUsual = use.count.total > Math.max(all / 2, MANY)
  const judged = judgedByStances(stances, variant, habit, isUsual || added.length === 0)
  if (!judged) return undefined
  const cited = citedRules(stances)
  const isHeld = judged.verdict === 'violates' || judged.verdict === 'check'
  const isUnusual = judged.verdict === 'new' || judged.verdict === 'rare'
  const places =
    stances.forbidsThis.length > 0 || judged.verdict === 'check' ? locations : isUnusual ? fresh : competing
  return {
    id: `${concern.id}:${variant.id}`,
    concern: concern.label,
    variant: variant.label,
    ...judged,
    rules: cited,
    // The rules of a folder don't apply to locations elsewhere.
    locations: isHeld ? places.filter((place) => cited.some((rule) => isInScope(rule, [place]))) : places,
    baseline: uses
      .filter(({ count }) => count.total > 0)
      .map(({ variant: { label }, count: { total, files } }) => ({
        label,
        count: total,
        examples: files.slice(0, 3).map(({ path }) => path),
      })),
  }
}
