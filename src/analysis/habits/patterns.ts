import { basename, dirname } from 'node:path/posix'
import { addTo } from '../../../common/group-by.ts'
import { once, oncePer } from '../../../common/once.ts'
import type { AgentRule, RuleMatch } from '../../../common/records/atlas.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import { appliesTo, LANGUAGES, languageOf } from '../../packs/registry.ts'
import { isWritten, VENDORED } from '../../packs/shared/project.ts'
import { fileId } from '../reading/map.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import type { ConfigConcern } from '../rules/config.ts'
import { quoteLine } from '../text/lines.ts'
import { isSource } from '../text/source-files.ts'
import { newDependencies } from './dependencies.ts'
import { otherRegistries } from './registries.ts'
import { asksIn, forbidsIn, matchRules, ruleScore, rulesFor } from './rule-match.ts'
import { checkStructure, type UntitledFinding } from './structure.ts'
import { patternTitle } from './titles.ts'
import { isOwnCode, type PatternCount, variantCounts } from './variant-counts.ts'
import { competes, HOLDS_SCRIPT, idOfVariants, variantFinder } from './variant-finder.ts'

type Variant = ConfigConcern['variants'][number]
type Locations = PatternFinding['locations']
type Judged = Pick<PatternFinding, 'verdict' | 'note'>

/** A variant, with its locations in the change and its count at the base. */
interface Use {
  variant: Variant
  locations: Locations
  count: PatternCount
}

const RARE = 0.25
const MOST_QUOTED = 140
const MOST_RULES = 2
/** The name of a file that may wrap a library for all others: `http.ts`, `api-client.ts`. */
const WRAPPER =
  /(?:^|[-_.])(?:api|client|config|db|database|dates?|env|errors?|fetch\w*|http|ids?|log|logger|logging|prisma|requests?|settings|time|transactions?|utils?|uuid|validat\w+)(?=[-_.]|[A-Z])|[a-z](?:Api|Client|Config|Errors?|Http|Ids?|Logger|Request|Settings|Utils?)\.\w+$/
/** More uses than this can't be a mistake. */
const MANY = 50
/** Fewer uses show no habit of a single folder. */
const FEW = 5

/** Compares the change with the repository's habits and rules, and flags files on the map that don't follow them. */
export function checkPatterns(run: Run): PatternFinding[] {
  const found: UntitledFinding[] = [
    ...checkConcerns(run),
    ...run.files.filter(({ layer }) => layer === 'config').flatMap(newDependencies),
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
  const found = waysOf(run, concerns)
  const isOld = oldCode(run)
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
    const isKnown = uses.some(({ variant, count }) => variant.isOnlyCounted && count.total > 0)
    report({ step: 3, done: at + 1, total: concerns.length })
    return uses
      .flatMap((use) => findingOf(concern, use, rivals, rules, isOld) ?? [])
      .filter(({ verdict }) => verdict !== 'first' || !isKnown)
  })
}

const dependsOn = ({ path, content }: ChangedFile, library: string): boolean =>
  path.endsWith('package.json') && content.includes(`"${library}"`)

const MANIFEST = /(?:^|\/)(?:package\.json|go\.mod|pyproject\.toml)$/

const removedIn = oncePer((hunks: readonly DiffHunk[]) =>
  hunks.flatMap(({ lines }) => lines.flatMap(({ t, text }) => (t === '-' ? quoteLine(text, MOST_QUOTED) : []))),
)

/** Returns the number of uses below each folder. */
const countsBelow = oncePer(({ files }: PatternCount) => {
  const counts = new Map<string, number>()
  for (const { path, count } of files)
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder))
      counts.set(folder, (counts.get(folder) ?? 0) + count)
  return counts
})

const mostUsed = (uses: readonly Use[]): Use =>
  uses.reduce((most, other) => (other.count.total > most.count.total ? other : most))

/** Returns a function that checks whether a use continues what the code did before the change. */
function oldCode({ reviewed, baseFiles }: Run) {
  const removed = once(() => new Set(reviewed.flatMap(({ hunks }) => removedIn(hunks))))
  const packages = once(() => new Set(baseFiles.filter((path) => MANIFEST.test(path)).map(dirname)))
  const packageOf = (path: string): string => {
    const folder = dirname(path)
    return folder === '.' || packages().has(folder) ? folder : packageOf(folder)
  }
  const countIn = (folder: string, { count }: Use) => countsBelow(count).get(folder) ?? 0
  return ({ file, code }: Locations[number], use: Use, uses: readonly Use[]): boolean => {
    // The change only moves it.
    if (removed().has(code)) return true
    const isUsualIn = (folder: string, least: number) => {
      const own = countIn(folder, use)
      return own >= least && own / uses.reduce((sum, other) => sum + countIn(folder, other), 0) >= RARE
    }
    // A page and its server are packages with habits of their own, and so may be the files of a folder.
    const [folder, home] = [dirname(file), packageOf(file)]
    const isUnknownIn = (folder: string) => use.count.total > 0 && countIn(folder, mostUsed(uses)) === 0
    return (home !== '.' && (isUsualIn(home, 1) || isUnknownIn(home))) || (folder !== '.' && isUsualIn(folder, FEW))
  }
}

/** Returns the added lines that use each variant. Keys are the indexes of the concern and the variant. */
function waysOf({ reviewed, findings, seeChange }: Run, concerns: readonly ConfigConcern[]): Map<string, Locations> {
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
      const place = { file: path, line: newNo!, code: quoteLine(text, MOST_QUOTED) }
      return variants.map((nth) => ({ way: ways[nth]!.way, place }))
    })
  }
}

/** Returns undefined if the change doesn't use the variant, or only where it has other purposes. */
function findingOf(
  concern: ConfigConcern,
  use: Use,
  uses: readonly Use[],
  allRules: readonly AgentRule[],
  isOld: ReturnType<typeof oldCode>,
): UntitledFinding | undefined {
  const { variant, locations } = use
  if (locations.length === 0) return undefined
  const competing = variant.isOnlyCounted
    ? []
    : locations.filter(({ file }) => competes(variant, file) && isOwnCode(file))
  const fresh = competing.filter((location) => !isOld(location, use, uses))
  const habit = competing.length > 0 ? judgedByHabit(concern, { ...use, locations: fresh }, uses) : undefined
  const rules = allRules.filter((rule) => isInScope(rule, locations))
  const stances = stancesOn(concern, variant, rules, [...new Set(locations.map(({ file }) => file))])
  const { forbidsThis, prefersOther, prefersThis, conditional } = stances
  const all = uses.reduce((sum, { count }) => sum + count.total, 0)
  const isUsual = use.count.total > Math.max(all / 2, MANY)
  const judged = judgedByStances(stances, variant, habit, isUsual)
  if (!judged) return undefined
  const cited = firstOfLine([...forbidsThis, ...prefersOther, ...prefersThis, ...conditional]).slice(0, MOST_RULES)
  const isHeld = judged.verdict === 'violates' || judged.verdict === 'check'
  const isUnusual = judged.verdict === 'new' || judged.verdict === 'rare'
  const places = forbidsThis.length > 0 || judged.verdict === 'check' ? locations : isUnusual ? fresh : competing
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

/** Without locations, the use follows a habit. Returns undefined if the repository has none. */
function judgedByHabit(
  { label }: ConfigConcern,
  { variant, count, locations }: Use,
  uses: readonly Use[],
): Judged | undefined {
  const all = uses.reduce((sum, other) => sum + other.count.total, 0)
  const usual = mostUsed(uses)
  const usualCount = `${usual.count.total}×`
  if (usual.count.total === 0 ? variant.isMakeshift : usual.variant.isMakeshift && !variant.isMakeshift)
    return undefined
  if (all === 0) return { verdict: 'first', note: `First use of ${label.toLowerCase()} in this repo.` }
  if (count.total === 0 && locations.length === 0) return undefined
  if (count.total === 0)
    return {
      verdict: 'new',
      note: `Repo uses ${usual.variant.label} (${usualCount}); this change introduces ${variant.label}.`,
    }
  // A module that wraps a library for all others may use more of it.
  const isWrapped = locations.every(
    ({ file }) => WRAPPER.test(basename(file)) && count.files.some(({ path }) => path === file),
  )
  const isCommon = count.total > MANY && !variant.isMakeshift
  if (count.total / all < RARE && !isWrapped && !isCommon)
    return {
      verdict: 'rare',
      note: `${variant.label} is uncommon here (${count.total}× vs ${usual.variant.label} ${usualCount}).`,
    }
  const [wrapper, ...others] = count.files
  const isWrapper = wrapper && others.length === 0 && !variant.isMakeshift && WRAPPER.test(basename(wrapper.path))
  if (isWrapper && locations.length > 0 && !locations.some(({ file }) => file === wrapper.path))
    return {
      verdict: 'rare',
      note: `${variant.label} is only used inside ${wrapper.path} today (a wrapper?); this change uses it directly.`,
    }
  const files = `${count.files.length} ${count.files.length > 1 ? 'files' : 'file'}`
  return { verdict: 'follows', note: `Matches the existing ${variant.label} pattern (${count.total}× in ${files}).` }
}

/** Whether a rule applies to any of the locations. An `AGENTS.md` in a folder only applies to that folder. */
function isInScope({ file }: AgentRule, locations: Locations): boolean {
  const folder = dirname(file)
  if (folder === '.' || basename(file).toLowerCase() !== 'agents.md') return true
  return locations.some((location) => location.file.startsWith(`${folder}/`))
}

/** The written rules about a variant and its alternatives. */
interface Stances {
  forbidsThis: RuleMatch[]
  prefersThis: RuleMatch[]
  prefersOther: RuleMatch[]
  /** About any variant, including this one. */
  conditional: RuleMatch[]
}

function stancesOn(
  { label, variants }: ConfigConcern,
  variant: Variant,
  rules: readonly AgentRule[],
  paths: readonly string[],
): Stances {
  const all = variants.flatMap((each) => matchRules(rules, each, label).map((match) => ({ match, by: each })))
  const own = all.flatMap(({ match, by }) => (by === variant ? match : []))
  const marked = (matches: typeof all) => matches.map(({ match, by }) => ({ ...match, variant: by.label }))
  const others = variants.filter((each) => each !== variant)
  const prefersOther = marked(
    all.filter(
      ({ match: { stance, text }, by }) => by !== variant && stance === 'prefers' && asksIn(paths, text, by.kw),
    ),
  )
  return {
    forbidsThis: own
      .filter(({ stance, text }) => stance === 'forbids' && forbidsIn(paths, text, variant.kw))
      .map((match) => ({ ...match, variant: askedInstead(match, rules, others) })),
    prefersThis: own.filter(({ stance }) => stance === 'prefers'),
    prefersOther,
    conditional: marked(all.filter(({ match }) => match.stance === 'conditional')),
  }
}

/** Returns the variant that a rule recommends instead of the one that it forbids. */
function askedInstead(
  { file, line }: RuleMatch,
  rules: readonly AgentRule[],
  others: readonly Variant[],
): string | undefined {
  const rule = rules.filter((each) => each.file === file && each.line === line)
  return others.find((other) => rulesFor(rule, other, '')[0]?.stance === 'prefers')?.label
}

/**
 * Combines rules and habits. Rules win, but what most of the code does violates only rules that forbid it. So does a
 * variant without a habit, because it doesn't compete with the others there.
 */
function judgedByStances(
  stances: Stances,
  { label }: Variant,
  habit: Judged | undefined,
  isUsual: boolean,
): Judged | undefined {
  const { forbidsThis, prefersThis, prefersOther, conditional } = stances
  const condition = conditional.find((match) => match.variant === label)
  if (condition && forbidsThis.length === 0)
    return { verdict: 'check', note: `Allowed only in some cases. ${quoteRule(condition, 140)}` }
  const against = forbidsThis[0] ?? (habit && prefersThis.length === 0 && !isUsual ? prefersOther[0] : undefined)
  if (against) return { verdict: 'violates', note: quoteRule(against, 110) }
  const [allowing] = prefersThis
  if (!allowing || !habit || habit.verdict === 'follows') return habit
  return { verdict: 'follows', note: `Allowed by ${allowing.file}:${allowing.line}. ${habit.note}` }
}

/** Applies the written rules to a finding that belongs to no concern. `kw` are the words that rules may use for it. */
function judgedByRules(
  { concern, locations }: UntitledFinding,
  kw: readonly string[],
  allRules: readonly AgentRule[],
): Partial<UntitledFinding> {
  const rules = allRules.filter((rule) => isInScope(rule, locations))
  const matches = firstOfLine(matchRules(rules, { kw }, concern))
    .sort((a, b) => ruleScore(b.text, kw) - ruleScore(a.text, kw))
    .slice(0, MOST_RULES)
  const hard = matches.filter(({ stance }) => stance === 'forbids')
  const [first] = hard.length > 0 ? hard : matches.filter(({ stance }) => stance === 'conditional')
  if (!first) return {}
  const note = quoteRule(first, 110)
  return hard.length > 0 ? { verdict: 'violates', rules: hard, note } : { verdict: 'check', rules: [first], note }
}

/** Keeps one match per line, because a rule may mention several variants. */
function firstOfLine(matches: readonly RuleMatch[]): RuleMatch[] {
  const byPlace = new Map<string, RuleMatch>()
  for (const match of matches) {
    const place = `${match.file}:${match.line}`
    if (!byPlace.has(place)) byPlace.set(place, match)
  }
  return [...byPlace.values()]
}

function quoteRule({ file, line, text }: AgentRule, most: number): string {
  return `${file}:${line} says "${text.length > most ? `${text.slice(0, most - 3)}…` : text}"`
}
