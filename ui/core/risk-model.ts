import { addTo } from '../../common/group-by.ts'
import { oncePer } from '../../common/once.ts'
import type { AiOffState } from '../../common/records/ai.ts'
import type { MapNode } from '../../common/records/map.ts'
import type { Risk, RiskCite, RiskMark, RiskMarks, RiskSet, RisksReply } from '../../common/records/risks.ts'
import type { WalkStep } from '../../common/records/walkthrough.ts'
import { riskKindLabels } from '../kit/pieces/vocabulary.ts'
import { filesByPath } from './change/change-index.ts'
import { shortPath, unique } from './change/change-words.ts'
import { changeOpen } from './change/changes.ts'
import type { Moves } from './change/lines-now.ts'
import { aidsState } from './state/aids-state.ts'
import { perAnalysis } from './state/per-analysis.ts'
import { pageState } from './state/state.ts'
import { currentStep, firstLine, onSplitOverview, tourState, walkSteps } from './walk-model.ts'

export interface KeptRisks {
  state: (RisksReply | AiOffState)['state']
  risks?: RiskSet
  marks?: RiskMarks
  /** The risks belong to an earlier version of the change. */
  stale?: true
  error?: string
  /** The name of the change that the risks belong to. */
  change?: string
}

const kept = new Map<string, KeptRisks>()

/** By change id. */
export const riskCache: ReadonlyMap<string, KeptRisks> = kept

/**
 * Stores the engine's reply, but keeps known risks while a new review is running or has failed. Returns whether anything has
 * changed.
 */
export function keepRisks(changeId: string, answer: RisksReply | AiOffState): boolean {
  const last = kept.get(changeId)
  const isOther = 'change' in answer && last?.change !== answer.change
  const before = isOther ? undefined : last
  const isNone = answer.state === 'working' || answer.state === 'error'
  const now: KeptRisks = isNone && before?.risks ? { ...before, error: undefined, ...answer } : followed(answer, before)
  if (JSON.stringify(now) === JSON.stringify(last)) return false
  kept.set(changeId, now)
  return true
}

/**
 * Stale risks arrive with their original positions. Keeps the tracked positions of the risks that are already on the page.
 */
function followed(answer: RisksReply | AiOffState, before: KeptRisks | undefined): KeptRisks {
  if (answer.state !== 'ready' || !answer.stale || answer.risks.at !== before?.risks?.at) return answer
  const known = new Map(before.risks.risks.map((risk) => [risk.key, risk]))
  const risks = answer.risks.risks.map((risk) => {
    const { hunks, also, cite, fixedAt } = known.get(risk.key) ?? risk
    return { ...risk, hunks, cite, ...(also && { also }), ...(fixedAt && { fixedAt }) }
  })
  return { ...answer, risks: { ...answer.risks, risks } }
}

/** Moves the open change's risks after an edit. */
export function followRisks({ hunks, follow }: Moves): void {
  const { openId } = pageState
  const known = kept.get(openId ?? '')
  if (!known?.risks) return
  const place = <T extends RiskPlace>(at: T): T => ({ ...at, hunks: hunks(at.file, at.hunks) })
  const line = <T extends RiskCite>(at: T): T => (at.old ? at : { ...at, line: follow(at.file, at.line) })
  const risks = known.risks.risks.map((risk) => ({
    ...place(risk),
    cite: risk.cite.map(line),
    ...(risk.also && { also: risk.also.map(place) }),
    ...(risk.fixedAt && { fixedAt: line(risk.fixedAt) }),
  }))
  kept.set(openId!, { ...known, risks: { ...known.risks, risks } })
}

/** Marks a risk on this page only. Null removes the mark. */
export function keepMark(changeId: string, key: string, mark: RiskMark | null): void {
  const { [key]: _, ...marks } = kept.get(changeId)?.marks ?? {}
  kept.set(changeId, { ...kept.get(changeId)!, marks: mark ? { ...marks, [key]: mark } : marks })
}

export function riskState(): KeptRisks | undefined {
  return riskCache.get(pageState.openId ?? '')
}

export function riskMark(key: string): RiskMark | undefined {
  return riskState()?.marks?.[key]
}

/** An unchanged file that the change breaks. The overview lists these separately. */
interface ListedIssue {
  files: [unchanged: string, changed: string]
  /** The broken lines. */
  from: number
  to: number
  names: string[]
}

function listedIssues(nodes: readonly MapNode[]): ListedIssue[] {
  return nodes.flatMap((node) => {
    const impact = node.type === 'file' && node.impact?.kind === 'breaks' && node.impact
    if (!impact || impact.symbols.length === 0) return []
    const lines = impact.symbols.map((symbol) => symbol.line)
    return {
      files: [node.file, impact.uses],
      from: Math.min(...lines),
      to: Math.max(...lines),
      names: impact.symbols.map((symbol) => symbol.name),
    }
  })
}

function repeatsIssue({ cite, file, headline, text }: Risk, issues: readonly ListedIssue[]): boolean {
  const code = [...`${headline} ${text}`.matchAll(/`([^`]+)`/g)].map(([, name]) => name!.replace(/\(\)$/, ''))
  return issues.some(
    ({ files, from, to, names }) =>
      cite.some((at) => !at.old && at.file === files[0] && at.line >= from && at.line <= to) ||
      (files.includes(file) && names.some((name) => code.includes(name))),
  )
}

const risksToShow = perAnalysis(({ nodes }) => {
  const issues = listedIssues(nodes)
  return oncePer(({ risks, marks }: KeptRisks): readonly Risk[] =>
    (risks?.risks ?? []).filter(
      (risk) => marks?.[risk.key] !== 'wrong' && !(risk.tier === 'check' && repeatsIssue(risk, issues)),
    ),
  )
})

/**
 * The visible risks of the open change, the ones to fix before merging first. Leaves out those marked as no problem and
 * those that repeat a listed issue.
 */
export function shownRisks(): readonly Risk[] {
  const state = riskState()
  return state && changeOpen() && !aidsState.aiDisabled ? risksToShow(pageState.analysis!)(state) : []
}

export function isOpenRisk({ key, state }: Risk): boolean {
  return state !== 'fixed' && !riskMark(key)
}

/** Open risks that must be fixed before merging. */
export function openMustRisks(): Risk[] {
  return shownRisks().filter((risk) => risk.tier === 'must' && isOpenRisk(risk))
}

/** Plain text, for example "Data loss · Orders are saved twice". */
export function riskSummary({ kind, headline }: Risk): string {
  return `${riskKindLabels[kind]} · ${headline.replaceAll('`', '')}`
}

export interface RiskPlace {
  file: string
  /** Indexes into the file's hunks. */
  hunks: number[]
}

/** All places of a risk, the main one first. */
export function riskPlaces({ file, hunks, also = [] }: Risk): RiskPlace[] {
  return [{ file, hunks }, ...also]
}

export function riskLine(risk: Risk): number | undefined {
  return risk.cite.find((at) => at.file === risk.file && !at.old)?.line ?? firstChangedLine(risk)
}

export function firstChangedLine({ file, hunks }: RiskPlace): number | undefined {
  const diff = pageState.analysis && filesByPath(pageState.analysis).get(file)
  return diff ? firstLine(hunks, (at) => diff.hunks[at]) : undefined
}

export interface PlaceLink {
  file: string
  line?: number
  label: string
}

export function placeLink(file: string, line?: number): PlaceLink {
  return { file, line, label: shortPath(file) + (line ? `:${line}` : '') }
}

/** The link on a risk's card. */
export interface RiskLink {
  label: string
  tip: string
}

export function riskFileLink(risk: Risk): RiskLink {
  return { label: shortPath(risk.file), tip: `Open ${placeLink(risk.file, riskLine(risk)).label}` }
}

/** Links to the risk's step if a walkthrough is open, otherwise to its file. */
export function riskWalkLink(risk: Risk): RiskLink {
  if (walkSteps().length === 0) return riskFileLink(risk)
  const path = shortPath(risk.file)
  const step = riskStepIndex(risk)
  if (step === 0) return { label: path, tip: `Not in this walkthrough · opens ${path}` }
  return { label: `Step ${step}`, tip: `Go to step ${step} · ${path}` }
}

export function stepCoversRisk({ file, hunks }: WalkStep, risk: Risk): boolean {
  return riskPlaces(risk).some(
    (place) => place.file === file && (place.hunks.length === 0 || place.hunks.some((at) => hunks.includes(at))),
  )
}

const stepsCovering = oncePer((steps: readonly WalkStep[]) => {
  const byFile = new Map<string, number[]>()
  for (const [at, { file }] of steps.entries()) addTo(byFile, file, at)
  return oncePer((risk: Risk): readonly number[] => {
    const near = unique(riskPlaces(risk).map(({ file }) => file)).flatMap((file) => byFile.get(file) ?? [])
    const covering = near.filter((at) => stepCoversRisk(steps[at]!, risk))
    return covering.map((at) => at + 1).sort((a, b) => a - b)
  })
})

/** The numbers of the steps that cover a risk, starting at 1. */
export function riskSteps(risk: Risk): readonly number[] {
  return stepsCovering(walkSteps())(risk)
}

/** The first step that covers a risk, or 0. */
export function riskStepIndex(risk: Risk): number {
  return riskSteps(risk)[0] ?? 0
}

/** The risks of the open walkthrough in step order, followed by those without a step. */
export function tourRisks(): Risk[] {
  const { tour } = tourState
  if (!tour || tour.sub || onSplitOverview()) return []
  return shownRisks()
    .filter((risk) => tour.part === undefined || risk.part === tour.part)
    .map((risk) => ({ risk, step: riskStepIndex(risk) || Number.POSITIVE_INFINITY }))
    .sort((a, b) => (a.step === b.step ? 0 : a.step - b.step))
    .map(({ risk }) => risk)
}

/** Unfixed risks that a step covers. */
export function stepRisks(step = currentStep()): Risk[] {
  return step ? tourRisks().filter((risk) => risk.state !== 'fixed' && stepCoversRisk(step, risk)) : []
}

export function stepCheckRisks(): Risk[] {
  return stepRisks().filter((risk) => risk.tier === 'check')
}
