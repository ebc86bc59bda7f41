import { asList, asObject } from '../../../common/json-values.ts'
import type { Risk, RiskSet } from '../../../common/records/risks.ts'
import type { WalkPart } from '../../../common/records/walkthrough.ts'
import type { ModelSettings } from '../models/model-settings.ts'
import type { ChangeContext } from '../prompts/change-context.ts'
import { numberedPatches } from '../prompts/numbered-patches.ts'
import { citeKey, type LinesSent } from '../prompts/sent.ts'
import type { ReviewedChange, ReviewedFiles } from './code/excerpts.ts'
import { type ContextPack, riskPack } from './code/risk-context.ts'
import { evidenceFor } from './code/risk-evidence.ts'
import { secretRisks } from './committed-secrets.ts'
import { riskKey, shapeRisks } from './risk-answers.ts'
import { checkPrompt, findPrompt } from './risk-prompts.ts'
import { type FoundRisk, SERIOUS } from './risk-types.ts'
import { byVerdict, type Grounds, isNear, judgeRisks, saysMust } from './risk-verdicts.ts'

const MOST_FOUND = 5
const MOST_SHOWN = 3
const PACK_CHARS = { least: 6000, most: 24_000 }
const CHECKED_CHARS = 30_000
// Characters before each line of a numbered diff.
const NUMBER = 9
const MOST_KNOWN = 12
const MOST_USES = 2

/** One part of a change, or the whole change if it isn't split. */
export interface PartReview extends ReviewedChange {
  part?: WalkPart
  context: ChangeContext
  /** Risks from the last review of this part. */
  last: readonly Risk[]
  notAProblem: readonly string[]
  /** Asks a model, and returns the parsed answer. `how` requests another answer to the same prompt. */
  ask(prompt: string, how?: Pick<ModelSettings, 'anew' | 'opinion'>): Promise<unknown>
}

type FoundRisks = Pick<RiskSet, 'risks' | 'unsettled'>

/**
 * The first request reports risks, and the second one checks them against more code. A new risk blocks a merge only if
 * a third answer agrees. Committed secrets are found without a model.
 */
export async function generateRisks(review: PartReview): Promise<FoundRisks> {
  const { part, context, files, last, ask } = review
  const { order, hunks } = files
  const diffs = numberedPatches(order, hunks)
  const room = Math.min(Math.max(diffs.text.length, PACK_CHARS.least), PACK_CHARS.most)
  const pack = await riskPack(review, room, diffs.sent)
  const sent: LinesSent = new Map([...diffs.sent, ...pack.sent])
  const text = `${diffs.text}\n${pack.text}`

  const prompt = findPrompt({
    part,
    context,
    known: knownAlready(review),
    diffs: diffs.text,
    pack: pack.text,
    shown: order,
    changed: pathsOf(review),
  })
  const answer = await ask(prompt)
  // An answer without `risks` doesn't mean that there are none.
  const first = asObject(answer).risks === undefined ? await ask(prompt, { anew: true }) : answer
  const reported = shapeRisks(first, { areas: diffs.areas, sent, text, hunks }, MOST_FOUND)
  const found = withStanding(reported, last, files)
  // The hunks in `files` are empty for files that may contain secrets, so search the original ones.
  const whole = new Map(review.analysis.files.map((file) => [file.path, file.hunks]))
  const secrets = await secretRisks({ ...files, hunks: whole })
  const judged = found.length > 0 ? await checked(review, found, pack, { text, sent }) : { risks: [] }
  const risks = capRisks([
    ...secrets,
    ...judged.risks.filter((risk) => !secrets.some((secret) => isSameSecret(risk, secret))),
    // Risks that were reported again have a new verdict, and may have been dropped.
    ...carriedChecks(last, [...secrets, ...found], sent).map((risk) => stillIn(files, risk)),
  ])
  return { ...judged, risks }
}

/** Keeps every "must", and adds others as long as the list stays short. */
export function capRisks(risks: readonly Risk[]): Risk[] {
  const musts = risks.filter(({ tier }) => tier === 'must')
  const open = musts.filter(({ state }) => state !== 'fixed').length
  return [...musts, ...risks.filter(({ tier }) => tier === 'check').slice(0, Math.max(MOST_SHOWN - open, 0))]
}

const pathsOf = ({ analysis }: PartReview) => analysis.files.map(({ path }) => path)

/** Lists what the page shows about these files anyway, and what the user marked as no problem. */
function knownAlready({ analysis, files, notAProblem }: PartReview): string[] {
  const own = new Set(files.order)
  const habits = analysis.patterns
    .filter(({ verdict }) => verdict === 'violates' || verdict === 'check')
    .filter(({ locations }) => locations.some(({ file }) => own.has(file)))
  const broken = analysis.impacted.filter(({ uses, impact }) => impact.kind === 'breaks' && own.has(uses))
  const known = [
    ...habits.map(({ title, note }) => title || note),
    ...broken.flatMap(({ file, impact }) =>
      impact.symbols
        .slice(0, MOST_USES)
        .map(({ name }) => `\`${file}\` uses \`${name}\`, which this change removed or changed`),
    ),
    ...notAProblem,
  ]
  return [...new Set(known)].slice(0, MOST_KNOWN)
}

/** Adds every "must" from the last review: it must not disappear only because it wasn't reported again. */
function withStanding(reported: readonly FoundRisk[], last: readonly Risk[], files: ReviewedFiles): FoundRisk[] {
  const standing = last.filter(
    ({ tier, by, state, file }) => tier === 'must' && !by && state !== 'fixed' && files.order.includes(file),
  )
  const again = reported.map((risk): FoundRisk => {
    const earlier = standing.find(({ key }) => key === risk.key)
    return earlier ? { ...risk, kind: earlier.kind, standing: true } : risk
  })
  const others = standing.filter(({ key }) => !reported.some((risk) => risk.key === key))
  return [...again, ...others.map((risk): FoundRisk => ({ ...stillIn(files, risk), standing: true }))]
}

/** Removes the hunks that the risk's file no longer has. */
const stillIn = ({ hunks }: ReviewedFiles, risk: Risk): Risk => ({
  ...risk,
  hunks: risk.hunks.filter((at) => at < (hunks.get(risk.file)?.length ?? 0)),
})

/** Returns each "check" from the last review whose cited line is unchanged. */
const carriedChecks = (last: readonly Risk[], handled: readonly { key: string }[], sent: LinesSent): Risk[] =>
  last.filter(({ tier, by, key, cite: [first], ...risk }) => {
    if (tier !== 'check' || by || !first || handled.some((each) => each.key === key)) return false
    const code = sent.get(citeKey(first))
    return code !== undefined && riskKey({ ...risk, code, line: first.line }) === key
  })

/** Whether a model's risk is about a secret that has already been reported. */
const isSameSecret = (risk: Risk, secret: Risk) =>
  risk.file === secret.file && risk.kind === secret.kind && risk.cite.some((cite) => isNear(cite, secret.cite[0]!))

/** Checks the reports against more code, and judges them. */
async function checked(
  review: PartReview,
  found: readonly FoundRisk[],
  pack: ContextPack,
  { text, sent }: Pick<Grounds, 'text' | 'sent'>,
): Promise<FoundRisks> {
  const { hunks } = review.files
  const shown = filesToCheck(review.files, found)
  const diffs = numberedPatches(shown, hunks, CHECKED_CHARS)
  const evidence = await evidenceFor(review.code, found, { diffs: diffs.sent })
  const ask = (reports: readonly FoundRisk[], blocks: string, opinion?: 'second') =>
    review.ask(
      checkPrompt({ reports, evidence: blocks, diffs: diffs.text, pack: pack.text, shown, changed: pathsOf(review) }),
      { opinion },
    )
  let unsettled: RiskSet['unsettled']
  // Ask again in another order, since a verdict that depends on the order doesn't count. Without an answer, the review
  // is repeated later.
  const backwards = evidence.text.split('\n\n').reverse().join('\n\n')
  const askAgain = (reports: readonly FoundRisk[]) =>
    ask(reports, backwards, 'second').catch(() => {
      unsettled = true
    })

  const needsVote = found.some(({ tier, kind, standing }) => tier === 'must' && SERIOUS.has(kind) && !standing)
  const [check, vote] = await Promise.all([ask(found, evidence.text), needsVote ? askAgain(found) : undefined])
  const promoted = found.flatMap((risk, at) =>
    !risk.standing && risk.tier === 'check' && saysMust(byVerdict(check, at)) && !byVerdict(vote, at) ? at : [],
  )
  const late = promoted.length > 0 ? await askAgain(promoted.map((at) => found[at]!)) : undefined
  const lateVerdicts = promoted.flatMap((at, nth) => {
    const verdict = byVerdict(late, nth)
    return verdict ? { ...verdict, id: at + 1 } : []
  })
  const risks = judgeRisks(
    found,
    check,
    { verdicts: [...asList(asObject(vote).verdicts), ...lateVerdicts] },
    {
      text: [text, diffs.text, evidence.text].join('\n'),
      sent: new Map([...sent, ...diffs.sent, ...evidence.sent]),
      callers: pack.callers,
      hunks,
    },
  )
  return { risks, ...(unsettled && { unsettled }) }
}

/** Returns the files in the reports, then others that fit: most reports depend on code removed elsewhere. */
function filesToCheck({ order, hunks }: ReviewedFiles, found: readonly FoundRisk[]): string[] {
  const cited = new Set(found.flatMap(({ file, cite }) => [file, ...cite.map((each) => each.file)]))
  const sizeOf = (path: string) =>
    (hunks.get(path) ?? []).reduce(
      (sum, { lines }) => sum + lines.reduce((all, { text }) => all + text.length + NUMBER, 0),
      0,
    )
  let room = CHECKED_CHARS
  return [...order.filter((path) => cited.has(path)), ...order.filter((path) => !cited.has(path))].filter((path) => {
    const size = sizeOf(path)
    if (size > room && !cited.has(path)) return false
    room -= size
    return true
  })
}
