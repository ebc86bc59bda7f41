import type { Comment } from '../../common/records/comments.ts'
import type { EngineEvents } from '../../common/records/engine-events.ts'
import type { RiskCounts, RiskMark, RiskMarks, RiskSet, RisksReply } from '../../common/records/risks.ts'
import type { WalkPart } from '../../common/records/walkthrough.ts'
import type { UsageEvents } from '../account/usage/usage-events.ts'
import { loadRiskMarks, saveNotAProblem, saveRiskMark } from '../work/change/work-state.ts'
import type { WorktreeSession } from '../work/change/worktree-session.ts'
import type { WorkTracker } from '../work/work-tracker.ts'
import { cachedText } from './cache/cache.ts'
import { keyOf } from './cache/cache-keys.ts'
import { lastOf, type OfChange, storeLast } from './cache/earlier.ts'
import type { ChangeOptions } from './change-options.ts'
import { storyError } from './models/answer.ts'
import { storySettings } from './models/model-settings.ts'
import { NO_CONTEXT, type WriteOptions } from './prompts/write-options.ts'
import { changeRisks } from './risks/risks.ts'
import { type RiskOptions, walkRisks } from './risks/walk-risks.ts'
import { Runs } from './runs.ts'
import { walkPlan } from './walks/walk-plan.ts'

const RISK_IDLE_MS = 90_000
// The page looks whenever it hears of risks.
const AGAIN_MS = 60_000

/** What the changes may break, and when that is written. Changes go by their ids. */
export interface RiskReviews {
  /** Has the risks of a change written as it is now, unless they are being written. */
  assessRisks(id: string, force?: boolean): void
  /** The same for every change that has come to rest. */
  idleRisks(): void
  /** There is a new analysis: of the last risks, those in files that are still changed stay. */
  keepRisks(id: string): void
  /** There is new work in the change's folder. */
  forgetRisks(id: string): void
  /** How often to look for changes at rest; undefined for an engine that writes no risks by itself. */
  riskIdleMs: number | undefined
  /** The risks written last for a change, or how the writing goes. */
  readRisks(change: WorktreeSession): Promise<RisksReply>
  /** Notes what the reviewer makes of a risk, by its key; without a mark, that it is open again. */
  markRisk(change: WorktreeSession, key: string, mark: RiskMark | undefined): Promise<void>
  /** A change's open risks in numbers, as a member of its work item. */
  riskCounts(id: string, comments: readonly Comment[]): { risks?: RiskCounts }
}

export interface RiskNeeds {
  tracker: WorkTracker
  persist: boolean
  usage: Pick<UsageEvents, 'capture'>
  send(name: 'risks', data: EngineEvents['risks']): void
}

/** A change and its agents must have been quiet for `idleMs` before its risks are written. */
export function createRiskReviews(
  { tracker, persist, usage, send }: RiskNeeds,
  { changeOf, riskOptions }: ChangeOptions,
  idleMs = RISK_IDLE_MS,
): RiskReviews {
  /** The last ones written for each. */
  const lastRisks = new Map<string, RiskSet>()
  const runs = new Runs()
  /** The analysis of each that was reviewed last. */
  const reviewed = new Map<string, string | undefined>()
  const listChanged = () => void tracker.emit('sessions')

  /** What the change is reviewed by: the parts of its plan, or itself as a whole. */
  async function partsOf(written: WriteOptions): Promise<(WalkPart | undefined)[]> {
    const plan = await walkPlan({ ...written, context: NO_CONTEXT, generate: false })
    return plan && plan !== 'small' ? plan.parts : [undefined]
  }

  function assessRisks(id: string, force = false): void {
    const settings = storySettings()
    const change = tracker.get(id)
    const options = settings && change && riskOptions(change, settings)
    if (!options || runs.stateOf(id)?.state === 'working') return
    reviewed.set(id, change.written?.generatedAt)
    send('risks', { session: id })
    const write = () =>
      writeRisks(id, options, force).catch((error) => {
        if (!options.settings.signal?.aborted) throw error
        // Somebody else is to look, or at another change.
        reviewed.delete(id)
      })
    void runs.start(id, write).then(() => {
      send('risks', { session: id })
      listChanged()
    })
  }

  async function writeRisks(id: string, options: Omit<RiskOptions, 'generate'>, force: boolean): Promise<void> {
    const review = { ...options, generate: true }
    if (force) for (const part of await partsOf(options)) await walkRisks({ ...review, part, force })
    const risks = await changeRisks(review)
    if (!risks) return
    remember(id, risks, options)
    usage.capture('risks written', { risks: risks.risks.length })
  }

  /** Also for the next start of the engine. */
  function remember(id: string, risks: RiskSet, change: OfChange): void {
    const files = change.analysis.files.map(({ path }) => path)
    storeLast(change, keyOf.lastOfAllRisks(change.worktree), risks, files)
    // The folder may have another change by now.
    keepRisks(id)
  }

  function keepRisks(id: string): void {
    const tracked = tracker.get(id)
    const key = keyOf.lastOfAllRisks(tracked?.path ?? '')
    // Most changes have none, and their analysis needn't be read here.
    const change = tracked && cachedText(tracked.repo, key) ? changeOf(tracked) : undefined
    const last = change && lastOf(change, key, true)
    if (!last) return void lastRisks.delete(id)
    const paths = new Set(change.analysis.files.map(({ path }) => path))
    lastRisks.set(id, { ...last, risks: last.risks.filter(({ file }) => paths.has(file)) })
  }

  function idleRisks(): void {
    const now = Date.now()
    for (const { id, agents, older, lastChange = 0 } of tracker.list()) {
      const change = tracker.get(id)
      const quietSince = Math.max(lastChange, ...agents.map(({ lastSeen }) => lastSeen))
      const isWorking = agents.some(({ state }) => state === 'working')
      if (!change?.version || older || isWorking || now - quietSince < idleMs) continue
      if (reviewed.get(id) !== change.written?.generatedAt) assessRisks(id)
    }
  }

  /** The risks written for the change as it is now; null without any. */
  async function currentRisks(change: WorktreeSession): Promise<RiskSet | null> {
    const settings = storySettings()
    const options = settings && riskOptions(change, settings)
    return options ? changeRisks({ ...options, context: NO_CONTEXT, generate: false }) : null
  }

  return {
    assessRisks,
    keepRisks,
    forgetRisks: (id) => void lastRisks.delete(id),
    idleRisks,
    riskIdleMs: persist || idleMs < RISK_IDLE_MS ? idleMs : undefined,
    async readRisks(change) {
      const { id } = change
      const run = runs.stateOf(id)
      if (run) return run
      try {
        const read = await currentRisks(change)
        if (read && JSON.stringify(read) !== JSON.stringify(lastRisks.get(id))) {
          remember(id, read, changeOf(change)!)
          listChanged()
        }
        if (read?.unsettled && Date.now() - read.at > AGAIN_MS) assessRisks(id)
        const risks = read ?? lastRisks.get(id)
        if (!risks) return { state: 'none' }
        return { state: 'ready', risks, marks: loadRiskMarks()[id] ?? {}, ...(!read && { stale: true }) }
      } catch (error) {
        return { state: 'error', error: storyError(error) }
      }
    },
    async markRisk(change, key, mark) {
      const { id } = change
      saveRiskMark(id, key, mark)
      const known = (await currentRisks(change).catch(() => null)) ?? lastRisks.get(id)
      const risk = known?.risks.find((one) => one.key === key)
      // The next review is told what the reviewer has seen already.
      if (risk?.kind === 'behavior') saveNotAProblem(id, risk.headline, mark === 'wrong')
      send('risks', { session: id })
      listChanged()
    },
    riskCounts(id, comments) {
      // While nobody writes, the page shows no risks either.
      const last = lastRisks.get(id)
      const risks = last && storySettings() && countRisks(last, comments, loadRiskMarks()[id])
      return risks ? { risks } : {}
    },
  }
}

/** The risks that wait for the reviewer, in numbers; nothing when none does. */
export function countRisks(
  last: RiskSet | undefined,
  comments: readonly Comment[],
  marks: RiskMarks = {},
): RiskCounts | undefined {
  const open = (last?.risks ?? []).filter(({ key, state }) => !marks[key] && state !== 'fixed')
  if (open.length === 0) return undefined
  const musts = open.filter(({ tier }) => tier === 'must')
  const keys = new Set(musts.map(({ key }) => key))
  const fixing = comments.some(
    ({ status, source }) => status === 'open' && source?.kind === 'risk' && keys.has(source.key),
  )
  return {
    must: musts.length,
    check: open.length - musts.length,
    ...(musts[0] && { mustKind: musts[0].kind }),
    ...(fixing && { fixing: true }),
  }
}
