import { basename, dirname } from 'node:path/posix'
import type { AgentRule, RuleMatch } from '../../../common/records/atlas.ts'
import type { ConfigConcern } from '../rules/config.ts'
import type { Locations } from './added-uses.ts'
import { asksIn, forbidsIn, matchRules, ruleScore, rulesFor } from './rule-match.ts'
import type { UntitledFinding } from './structure.ts'
import type { Judged } from './usual-ways.ts'
import type { Variant } from './variant-finder.ts'

const MOST_RULES = 2

/** Whether a rule applies to any of the locations. An `AGENTS.md` in a folder only applies to that folder. */
export function isInScope({ file }: AgentRule, locations: Locations): boolean {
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

export function stancesOn(
  { label, variants }: ConfigConcern,
  variant: Variant,
  rules: readonly AgentRule[],
  locations: Locations,
): Stances {
  const paths = [...new Set(locations.map(({ file }) => file))]
  const code = locations.map((location) => location.code).join('\n')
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
      .filter(({ stance, text }) => stance === 'forbids' && forbidsIn(paths, text, variant.kw, code))
      .map((match) => ({ ...match, variant: askedInstead(match, rules, others) })),
    prefersThis: own.filter(({ stance }) => stance === 'prefers'),
    prefersOther,
    conditional: marked(all.filter(({ match }) => match.stance === 'conditional')),
  }
}

/** Returns the most important rules for a finding. */
export const citedRules = ({ forbidsThis, prefersOther, prefersThis, conditional }: Stances): RuleMatch[] =>
  firstOfLine([...forbidsThis, ...prefersOther, ...prefersThis, ...conditional]).slice(0, MOST_RULES)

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
 * Combines rules and habits. Rules win, but what most of the code does, or what the change only edits, violates only
 * rules that forbid it. So does a variant without a habit, because it doesn't compete with the others there.
 */
export function judgedByStances(
  stances: Stances,
  { label }: Variant,
  habit: Judged | undefined,
  isOld: boolean,
): Judged | undefined {
  const { forbidsThis, prefersThis, prefersOther, conditional } = stances
  const condition = conditional.find((match) => match.variant === label)
  if (condition && forbidsThis.length === 0)
    return { verdict: 'check', note: `Allowed only in some cases. ${quoteRule(condition, 140)}` }
  const against = forbidsThis[0] ?? (habit && prefersThis.length === 0 && !isOld ? prefersOther[0] : undefined)
  if (against) return { verdict: 'violates', note: quoteRule(against, 110) }
  const [allowing] = prefersThis
  if (!allowing || !habit || habit.verdict === 'follows') return habit
  return { verdict: 'follows', note: `Allowed by ${allowing.file}:${allowing.line}. ${habit.note}` }
}

/** Applies the written rules to a finding that belongs to no concern. `kw` are the words that rules may use for it. */
export function judgedByRules(
  { concern, locations }: UntitledFinding,
  kw: readonly string[],
  allRules: readonly AgentRule[],
): Partial<UntitledFinding> {
  const rules = allRules.filter((rule) => isInScope(rule, locations))
  const matches = firstOfLine(matchRules(rules, { kw }, concern))
    .sort((a, b) => ruleScore(b.text, kw) - ruleScore(a.text, kw))
    .slice(0, MOST_RULES)
  const paths = locations.map(({ file }) => file)
  const hard = matches.filter(({ stance, text }) => stance === 'forbids' && forbidsIn(paths, text, kw))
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
