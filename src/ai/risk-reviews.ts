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
// Without a pause, an unsettled review would start again as soon as the page reads its risks.
const AGAIN_MS = 60_000

/** Reviews changes for risks, and decides when. Changes are identified by their ids. */
export interface RiskReviews {
  /** Starts a review, unless one is running. `force` ignores existing results. */
  assessRisks(id: string, force?: boolean): void
  /** Reviews all idle changes that have a new analysis. */
  idleRisks(): void
  /** Called after each analysis. Drops risks in files that are no longer changed. */
  keepRisks(id: string): void
  /** Called when the change's folder gets new work. */
  forgetRisks(id: string): void
  /** How long a change must be idle before `idleRisks` reviews it. Undefined without automatic reviews. */
  riskIdleMs: number | undefined
  /** Returns the latest risks, or the state of the review. */
  readRisks(change: WorktreeSession): Promise<RisksReply>
  /** Stores the user's verdict on a risk. Without `mark`, the risk is open again. */
  markRisk(change: WorktreeSession, key: string, mark: RiskMark | undefined): Promise<void>
  /** Counts a change's open risks, for its work item. */
  riskCounts(id: string, comments: readonly Comment[]): { risks?: RiskCounts }
}

export interface RiskNeeds {
  tracker: WorkTracker
  persist: boolean
  usage: Pick<UsageEvents, 'capture'>
  send(name: 'risks', data: EngineEvents['risks']): void
}

/** `idleMs` is how long a change and its agents must be idle before an automatic review. */
export function createRiskReviews(
  { tracker, persist, usage, send }: RiskNeeds,
  { changeOf, riskOptions }: ChangeOptions,
  idleMs = RISK_IDLE_MS,
): RiskReviews {
  /** The latest risks, by change id. */
  const lastRisks = new Map<string, RiskSet>()
  const runs = new Runs()
  /** Time of the last reviewed analysis, by change id. */
  const reviewed = new Map<string, string | undefined>()
  const listChanged = () => void tracker.emit('sessions')

  /** Returns the parts of the walk plan, or `undefined` for the whole change. */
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
        // The user has selected another model, or the folder has another change. Review it again later.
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

  /** Also stores the risks for the next start of the engine. */
  function remember(id: string, risks: RiskSet, change: OfChange): void {
    const files = change.analysis.files.map(({ path }) => path)
    storeLast(change, keyOf.lastOfAllRisks(change.worktree), risks, files)
    // The folder may have another change by now.
    keepRisks(id)
  }

  function keepRisks(id: string): void {
    const tracked = tracker.get(id)
    const key = keyOf.lastOfAllRisks(tracked?.path ?? '')
    // Check the cache first: most changes have no risks, and their analysis doesn't need to be loaded.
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

  /** Returns the risks of the change's current version, or null if there are none yet. */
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
      // The next review is told which problems of this kind the user has dismissed.
      if (risk?.kind === 'behavior') saveNotAProblem(id, risk.headline, mark === 'wrong')
      send('risks', { session: id })
      listChanged()
    },
    riskCounts(id, comments) {
      // Without a model, the page shows no risks either.
      const last = lastRisks.get(id)
      const risks = last && storySettings() && countRisks(last, comments, loadRiskMarks()[id])
      return risks ? { risks } : {}
    },
  }
}

/** Returns undefined if no risk is open. */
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
