import type { PatternFinding } from '../../../common/records/findings.ts'
import { fileName, grouped } from '../../kit/pieces/text.ts'
import type { Issue } from './issue.ts'

const STANCE_WORDS = { prefers: 'prefers', forbids: 'forbids', conditional: 'sometimes allows' }

const PLACES_IN_PROMPT = 4
const MOST_IN_PROMPT = 200

export function issueTitle(issue: Issue): string {
  const { patterns, variant, concern, rules } = issue
  if (patterns[0]?.title) return patterns[0].title
  const [rule] = rules
  const usual = repoUsualLabel(issue)
  const fallback = concern.toLowerCase()
  if (!rule) return `Uses ${variant} · ${usual ? `repo usually ${usual}` : fallback}`
  const { file, stance } = rule
  const what = stance === 'forbids' ? variant : (rule.variant ?? (usual || fallback))
  return `Uses ${variant} · ${fileName(file)} ${STANCE_WORDS[stance] ?? 'prefers'} ${what}`
}

/** Returns the variants that the repository uses more often than this one, the most frequent first. */
export function otherBaseline({ baseline, variant }: Issue): Issue['baseline'] {
  const own = baseline.find(({ label }) => label === variant)?.count ?? 0
  return baseline.filter(({ label, count }) => label !== variant && count > own).sort((a, b) => b.count - a.count)
}

/** Returns the most frequent other variant. Empty if there is none. */
export function repoUsualLabel(issue: Issue): string {
  return otherBaseline(issue)[0]?.label ?? ''
}

/** The same with its count: "repo usually axios ×1,204". */
export function repoUsuallyText(issue: Issue): string {
  const [usual] = otherBaseline(issue)
  return usual ? `repo usually ${usual.label} ×${grouped(usual.count)}` : ''
}

/** For example "AGENTS.md:5". Empty if the issue isn't about a written rule. */
export function firstRulePlace({ rules: [rule] }: Issue): string {
  return rule ? `${rule.file}:${rule.line}` : ''
}

/** Returns a request to fix an issue, starting with its places in `file`. */
export function fixPrompt(issue: Issue, file?: string): string {
  const { locations, rules, variant } = issue
  const isHere = (place: { file: string }) => place.file === file
  const places = placesText([...locations.filter(isHere), ...locations.filter((place) => !isHere(place))])
  const usual = repoUsualLabel(issue)
  const [rule] = rules
  // Use the rule's own suggestion if it has one, because the repository may often violate the rule.
  const wanted = (rule?.stance !== 'conditional' && rule?.variant) || usual
  const how = rule
    ? `Follow ${fileName(rule.file)}:${rule.line}${wanted && `: use ${wanted} instead of ${variant}`}`
    : `The repo usually uses ${usual || 'another pattern'}`
  const text = [...`${issueTitle(issue)}. ${how}. Places: ${places}.`]
  return text.length > MOST_IN_PROMPT ? `${text.slice(0, MOST_IN_PROMPT - 1).join('')}…` : text.join('')
}

/** For example "orders.ts:3, :9, cards.ts:12". */
function placesText(places: PatternFinding['locations']): string {
  const name = ({ file, line }: { file: string; line: number }, at: number) =>
    at > 0 && file === places[0]!.file ? `:${line}` : `${fileName(file)}:${line}`
  return places.slice(0, PLACES_IN_PROMPT).map(name).join(', ')
}
