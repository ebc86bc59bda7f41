import { asObject, asObjects, type JsonObject } from '../../../common/json-values.ts'
import type { Risk, RiskCite } from '../../../common/records/risks.ts'
import { isCode } from '../files/comment-styles.ts'
import { notForMerge } from '../files/shipped.ts'
import type { HunksOf } from '../prompts/patches.ts'
import { citeKey, type LinesSent } from '../prompts/sent.ts'
import { diffLine, isKind, readCites, textIn } from './risk-answers.ts'
import { type FoundCite, type FoundRisk, SERIOUS } from './risk-types.ts'

// Lines this close to the accused one belong to it, and can't refute the report.
const NEAR = 2

export interface Grounds {
  /** All that the models were shown, and its numbered lines. */
  text: string
  sent: LinesSent
  /** The `citeKey` of each unchanged line that uses what the change has altered. */
  callers: ReadonlySet<string>
  hunks: HunksOf
}

type Verdict = 'real' | 'not_real' | 'unsure'

/** Returns the verdict on the report at this position, by its id or else by its index. */
export function byVerdict(answer: unknown, position: number): JsonObject | undefined {
  const isMeant = ({ id }: JsonObject, at: number) =>
    id === undefined || id === null ? at === position : /^\d+$/.test(String(id)) && Number(id) === position + 1
  return asObjects(asObject(answer).verdicts).find(isMeant)
}

export function verdictOf(entry: JsonObject | undefined): Verdict {
  const said = entry?.verdict
  if (said === 'real' || said === 'keep') return 'real'
  return said === 'not_real' || said === 'drop' ? 'not_real' : 'unsure'
}

/** Whether a verdict confirms that the risk must be fixed before merging. */
export const saysMust = (entry: JsonObject | undefined): boolean =>
  verdictOf(entry) === 'real' && entry?.tier === 'must'

/**
 * Returns the remaining risks, each "must" first. A new "must" needs both answers and a line that proves it. One from
 * the last review stays until a line shows that it is fixed.
 */
export function judgeRisks(found: readonly FoundRisk[], check: unknown, vote: unknown, grounds: Grounds): Risk[] {
  const judged = found.flatMap(
    (risk, at) => judge(risk, byVerdict(check, at) ?? {}, byVerdict(vote, at), grounds) ?? [],
  )
  const rank = ({ risk, doubt }: Judged) => (risk.tier === 'must' ? -1 : doubt)
  return judged.sort((a, b) => rank(a) - rank(b)).map(({ risk }) => risk)
}

interface Judged {
  risk: Risk
  /** 0 if a line of the change proves it, 1 without such a line, 2 if the verdict is uncertain. */
  doubt: 0 | 1 | 2
}

function judge(
  found: FoundRisk,
  entry: JsonObject,
  vote: JsonObject | undefined,
  { text: shown, sent, callers, hunks }: Grounds,
): Judged | undefined {
  const { standing, state: _, verify: ownVerify, cite: ownCite, ...risk } = found
  const verdict = verdictOf(entry)
  const said = isKind(entry.kind) && SERIOUS.has(entry.kind) ? entry.kind : undefined
  const isSerious = SERIOUS.has(risk.kind) || said !== undefined

  if (verdict === 'not_real') {
    // A comment can't refute a report, whatever it claims.
    const [because] = readCites(entry.because_cite, sent).filter(
      (cite) =>
        !cite.snapped && !ownCite.some((own) => isNear(own, cite)) && isCode(cite.file, sent.get(citeKey(cite))!),
    )
    if (because && standing) {
      const fixedAt = { file: because.file, line: because.line }
      return { risk: { ...risk, tier: 'must', cite: ownCite.map(plain), state: 'fixed', fixedAt }, doubt: 0 }
    }
    if (because || !isSerious) return undefined
  }
  if (verdict === 'unsure' && !isSerious) return undefined

  const isReal = verdict === 'real'
  const kind = said && (isReal || !SERIOUS.has(risk.kind)) ? said : risk.kind
  const corrected = isReal ? readCites(entry.cite, sent) : []
  const cite = corrected.length > 0 ? corrected : ownCite
  const isProven = cite.some((each) => !each.snapped && (callers.has(citeKey(each)) || isChanged(hunks, each)))
  const isMust = saysMust(entry) && isProven && SERIOUS.has(kind) && !notForMerge(risk.file)
  const stays = standing && !(isReal && entry.tier === 'check')
  const tier = stays || (isMust && saysMust(vote)) ? 'must' : 'check'
  const rewritten = (name: 'headline' | 'text') => (verdict !== 'not_real' && textIn(entry, name, shown)) || risk[name]
  const around = cite[0] ? `Check the code around \`${citeKey(cite[0])}\`.` : ''
  // A confirmed risk has nothing left to verify, unless the second answer says so.
  const verify = textIn(entry, 'verify', shown) || (isReal ? '' : ownVerify || around)
  const isUnseen = standing && tier === 'must' && ownCite.some((each) => !sent.has(citeKey(each)))
  return {
    risk: {
      ...risk,
      tier,
      kind,
      headline: rewritten('headline'),
      text: rewritten('text'),
      ...(verify && { verify }),
      cite: cite.map(plain),
      ...(isUnseen && { state: 'unconfirmed' }),
    },
    doubt: isReal ? (isProven ? 0 : 1) : 2,
  }
}

export const isNear = (a: RiskCite, b: RiskCite): boolean =>
  a.file === b.file && a.old === b.old && Math.abs(a.line - b.line) <= NEAR

const isChanged = (hunks: HunksOf, cite: RiskCite) => (diffLine(hunks, cite)?.line.t ?? ' ') !== ' '

const plain = ({ snapped: _, ...cite }: FoundCite): RiskCite => cite
