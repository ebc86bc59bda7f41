import type { EventEmitter } from 'node:events'
import { existsSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import { messageOf } from '../../base/message-of.ts'
import { loadPerProcessor } from '../../base/programs/load.ts'
import { readNumstat } from '../../git/changes/numstat.ts'
import { branchInHead, switchedAt } from '../../git/worktree/git-folder.ts'
import { identityOf } from '../../git/worktree/repo-root.ts'
import { ChangeNames, type Replacement } from '../change/change-names.ts'
import type { TrackerEvents } from '../change/tracker-events.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'
import type { WrittenAnalysis } from '../change/written-analysis.ts'
import { Analyzer, LimitExceeded, Preempted } from './analyzer.ts'
import { Atlases } from './atlases.ts'
import { OpenPages } from './open-pages.ts'
import { cooldown, deferrable, isWaitOver, pickNext } from './queue-rules.ts'

export interface AnalysisHost {
  readonly changes: ReadonlyMap<string, WorktreeSession>
  emit: EventEmitter<TrackerEvents>['emit']
  /** Checks all worktrees. Resolves immediately if a check is in progress. */
  check(): Promise<void>
  /** Called when another change was opened. */
  focusMoved(): void
  /** Called when a worktree has another change, even if that happened before the engine started. */
  changeReplaced(id: string, names: Replacement): void
}

export interface QueueOptions {
  /** If false, nothing is stored, and analyses aren't postponed on a busy machine. */
  persist?: boolean
  loadPerProcessor?: () => number
  startAnalyzer?: () => LaneAnalyzer
  /** How long an analysis may block others before it moves to the slow lane. */
  patienceMs?: number
  /** Idle time before the slow lane's memory is released. */
  restMs?: number
}

type LaneAnalyzer = Pick<
  Analyzer,
  'analyze' | 'scan' | 'stop' | 'hasQueue' | 'isBusy' | 'preempt' | 'keepFor' | 'hasAnalyzed'
>

interface Lane {
  analyzer: LaneAnalyzer
  loop?: Promise<void>
  running?: string
  /** Restarts the loop when the next postponed analysis is due. */
  wake?: NodeJS.Timeout
  /** Stops the idle analyzer of the slow lane, to release its memory. */
  rest?: NodeJS.Timeout
}

interface Running {
  change: WorktreeSession
  run: Promise<void>
}

export type WaitResult = 'analyzed' | 'failed' | 'no changes' | 'cancelled' | 'timed out'

const BUSY = 1.2
const BUSY_WAIT_MS = 60_000
const POLL_MS = 500
const PATIENCE_MS = 10_000
/** Factor for the patience in the slow lane. */
const PATIENCE_ASIDE = 6
const REST_MS = 60_000

/** Schedules the analyses of all changes, and keeps an atlas for each repository. */
export class AnalysisQueue {
  /** Ids of changes that a caller is waiting for. They are checked every time and analyzed first. */
  readonly urgent = new Set<string>()
  readonly stepDone = new Set<string>()

  readonly #openPages = new OpenPages()
  readonly #host: AnalysisHost
  readonly #machineLoad: () => number
  readonly #patienceMs: number
  readonly #restMs: number
  readonly #main: Lane
  /** The lane for slow analyses, so that they don't block the others. */
  readonly #aside: Lane
  readonly #slow = new Set<string>()
  readonly #atlases: Atlases
  readonly #queue = new Set<string>()
  /**
   * The last version of each change. Kept after its worktree is deleted: pages compare versions, so they must keep growing
   * if the worktree is created again.
   */
  readonly #versions = new Map<string, number>()
  readonly #names: ChangeNames
  #stopped = false

  constructor(host: AnalysisHost, options: QueueOptions = {}) {
    this.#host = host
    this.#machineLoad = options.persist === false ? () => 0 : (options.loadPerProcessor ?? loadPerProcessor)
    this.#patienceMs = options.patienceMs ?? PATIENCE_MS
    this.#restMs = options.restMs ?? REST_MS
    const { persist = true, startAnalyzer = () => new Analyzer({ persist }) } = options
    this.#names = new ChangeNames({ persist })
    this.#main = { analyzer: startAnalyzer() }
    this.#aside = { analyzer: startAnalyzer() }
    this.#atlases = new Atlases({
      scan: (repo) => (this.#slow.has(repo) ? this.#aside : this.#main).analyzer.scan(repo),
      onScanned: (repo, ms) => {
        host.emit('log', `read the codebase of ${basename(repo)} in ${seconds(ms)}`)
        host.emit('atlas', { repo })
      },
    })
  }

  /** Ids of the changes that pages show. */
  get onScreen(): ReadonlySet<string> {
    return this.#openPages.changes
  }

  /** Id of the change that was opened last. */
  get focused(): string | null {
    return this.#openPages.latest
  }

  get atlases(): ReadonlyMap<string, Atlas> {
    return this.#atlases.latest
  }

  enqueue(change: WorktreeSession): void {
    this.#queue.add(change.id)
    this.#start()
  }

  /** Sets the change that a page shows, and ends its cooldown. */
  focus(id: string, page?: string): void {
    const isNew = this.#openPages.show(id, page)
    this.#keepOpen()
    if (!isNew) return
    this.#host.focusMoved()
    this.#hurry(id)
  }

  /** Call this when a page was closed. */
  leave(page: string): void {
    this.#openPages.leave(page)
  }

  #openChanges(): WorktreeSession[] {
    return [...this.onScreen].flatMap((id) => this.#host.changes.get(id) ?? [])
  }

  #keepOpen(): void {
    const paths = this.#openChanges().map(({ path }) => path)
    for (const { analyzer } of [this.#main, this.#aside]) analyzer.keepFor(paths)
  }

  /**
   * Call this when an agent has edited a change. Skips the cooldown if the agent finished its turn or a page shows the
   * change.
   */
  agentWorked(change: WorktreeSession, isStepDone: boolean): void {
    if (isStepDone) this.stepDone.add(change.id)
    if (isStepDone || this.onScreen.has(change.id)) change.notBefore = 0
  }

  /** Resolves when no analysis is running or due. */
  async idle(): Promise<void> {
    for (const { loop } of [this.#main, this.#aside]) if (loop) return loop.then(() => this.idle())
  }

  /** Analyzes a change before all others. Resolves when its current state is analyzed. */
  async whenAnalyzed(id: string, timeoutMs = 120_000, signal?: AbortSignal): Promise<WaitResult> {
    const started = Date.now()
    try {
      while (Date.now() < started + timeoutMs) {
        if (signal?.aborted) return 'cancelled'
        // Add it in every round: another caller that waited for the same change may have removed it.
        this.urgent.add(id)
        this.#hurry(id)
        await this.#host.check()
        const change = this.#host.changes.get(id)
        if (change?.checked && change.checked.at >= started) {
          if (!change.active) return 'no changes'
          const isDone = !this.#queue.has(id) && this.#main.running !== id && this.#aside.running !== id
          if (isDone && change.analysisError) return 'failed'
          if (isDone && change.version > 0) return 'analyzed'
        }
        await delay(POLL_MS)
      }
      return 'timed out'
    } finally {
      this.urgent.delete(id)
    }
  }

  retryAnalysis(change: WorktreeSession): void {
    Object.assign(change, { analysisError: undefined, failures: 0, notBefore: 0 })
    this.#host.emit('sessions')
    this.enqueue(change)
  }

  atlasFor(repo: string): Promise<Atlas> {
    return this.#atlases.at(repo)
  }

  /** Discards the atlas that was built with an old configuration. */
  forgetConfig(repo: string): void {
    this.#atlases.drop(repo)
    try {
      rmSync(join(repo, '.quillmap', 'atlas.json'), { force: true })
    } catch {
      // If the file can't be deleted, the next scan reuses it. That's no reason to reject the new configuration.
    }
  }

  drop(repo: string): void {
    this.#atlases.drop(repo)
  }

  stop(): void {
    this.#stopped = true
    for (const { analyzer, wake, rest } of [this.#main, this.#aside]) {
      clearTimeout(wake)
      clearTimeout(rest)
      analyzer.stop()
    }
  }

  /** Ends the cooldown of a change, whether or not it is queued. */
  #hurry(id: string): void {
    const change = this.#host.changes.get(id)
    if (!change || (change.notBefore ?? 0) <= Date.now()) return
    change.notBefore = 0
    if (this.#queue.has(id)) this.enqueue(change)
  }

  #start(): void {
    if (this.#stopped) return
    for (const lane of [this.#main, this.#aside]) if (this.#queued(lane).length > 0) lane.loop ??= this.#drain(lane)
  }

  /** Runs a lane until nothing is due. `begun` is an analysis taken over from the other lane. */
  async #drain(lane: Lane, begun?: Running): Promise<void> {
    // Let everything queued in this tick be considered.
    await null
    clearTimeout(lane.rest)
    try {
      for (let now = begun ?? this.#begin(lane); now; now = this.#begin(lane)) {
        const isInTheWay = await this.#isInTheWay(now, lane)
        if (isInTheWay && lane === this.#main && this.#moveToSlowLane(now)) continue
        if (isInTheWay) lane.analyzer.preempt()
        await now.run
      }
    } finally {
      lane.loop = undefined
      if (lane === this.#aside) this.#restSoon()
    }
  }

  #restSoon(): void {
    clearTimeout(this.#aside.rest)
    this.#aside.rest = setTimeout(() => this.#restSlowLane(), this.#restMs).unref()
  }

  /**
   * Stops the slow lane's analyzer. If only that one has cached values of an open change, it becomes the analyzer of the
   * main lane first.
   */
  #restSlowLane(): void {
    const [main, aside] = [this.#main, this.#aside]
    const openOnlyIn = (lane: Lane, other: Lane) =>
      this.#openChanges().filter(({ path }) => lane.analyzer.hasAnalyzed(path) && !other.analyzer.hasAnalyzed(path))
    const open = openOnlyIn(aside, main)
    // A page may be waiting for a scan.
    if (open.length === 0 && !aside.analyzer.isBusy) {
      aside.analyzer.stop()
      return
    }
    // After a swap, the other analyzer needs a pause, too: it may not have stored its latest analysis yet.
    this.#restSoon()
    if (open.length === 0 || main.loop || openOnlyIn(main, aside).length > 0) return
    const { analyzer } = main
    main.analyzer = aside.analyzer
    aside.analyzer = analyzer
    for (const { id, repo } of open) for (const slow of [id, repo]) this.#slow.delete(slow)
  }

  #begin(lane: Lane): Running | undefined {
    const change = this.#next(lane)
    return change && { change, run: this.#run(change, lane) }
  }

  /** Resolves to true once an analysis has blocked others for too long, or to false when it ends before. */
  async #isInTheWay({ change: { id, repo }, run }: Running, lane: Lane): Promise<boolean> {
    const ended = new AbortController()
    void run.finally(() => ended.abort())
    const pause = (ms: number) => delay(ms, undefined, { signal: ended.signal, ref: false }).catch(() => {})
    const othersWait = () => {
      // Changes of the same repository need the same scan, so stopping it wouldn't help them.
      const isOther = (other: WorktreeSession) =>
        this.#atlases.isScanning(repo) ? other.repo !== repo : other.id !== id
      return this.#queued(lane).some((other) => isWaitOver(other.notBefore) && isOther(other))
    }
    const patience = this.#patienceMs * (lane === this.#main ? 1 : PATIENCE_ASIDE)
    await pause(patience)
    while (!ended.signal.aborted && !othersWait()) await pause(patience / 30)
    return !ended.signal.aborted
  }

  /**
   * Moves a change to the slow lane. Returns whether its running analysis continues there; if not, it has to be
   * stopped and restarted.
   */
  #moveToSlowLane(now: Running): boolean {
    const { id, repo, path } = now.change
    const [main, aside] = [this.#main, this.#aside]
    this.#host.emit('log', `reads ${path} beside the others, since it takes long`)
    this.#slow.add(this.#atlases.isScanning(repo) ? repo : id)
    if (aside.loop || main.analyzer.hasQueue) return false
    clearTimeout(aside.rest)
    const { analyzer } = main
    main.analyzer = aside.analyzer
    Object.assign(aside, { analyzer, running: id, loop: this.#drain(aside, now) })
    main.running = undefined
    return true
  }

  #queued(lane: Lane): WorktreeSession[] {
    const changes = [...this.#queue].flatMap((id) => this.#host.changes.get(id) ?? [])
    return changes.filter((change) => this.#isSlow(change) === (lane === this.#aside))
  }

  #isSlow({ id, repo }: WorktreeSession): boolean {
    return this.#slow.has(id) || this.#slow.has(repo)
  }

  /** Returns the next change to analyze. If all of them are postponed, schedules a restart for the first one. */
  #next(lane: Lane): WorktreeSession | undefined {
    if (this.#stopped) return undefined
    const now = Date.now()
    const { changes } = this.#host
    // Skip changes without edits. The next check queues them again if there are new ones.
    for (const id of this.#queue) {
      const change = changes.get(id)
      if (!change?.active || change.isStashed) this.#queue.delete(id)
    }
    const queued = this.#queued(lane)
    const isReady = ({ notBefore }: WorktreeSession) => isWaitOver(notBefore, now)
    if (this.#machineLoad() > BUSY) {
      for (const change of deferrable(queued.filter(isReady), this)) change.notBefore = now + BUSY_WAIT_MS
    }
    const next = pickNext(queued.filter(isReady), this)
    clearTimeout(lane.wake)
    if (!next && queued.length > 0) {
      const first = Math.min(...queued.map(({ notBefore = 0 }) => notBefore))
      lane.wake = setTimeout(() => this.#start(), Math.max(100, first - now)).unref()
    }
    return next
  }

  async #run(change: WorktreeSession, lane: Lane): Promise<void> {
    const { id, version } = change
    const started = Date.now()
    this.#queue.delete(id)
    this.stepDone.delete(id)
    // Later edits belong to the next analysis.
    Object.assign(change, { analyzedStat: change.stat, analyzedAt: started })
    if (!change.stat) void countLines(change)
    if (change.pending) {
      change.pending = { ...change.pending, state: 'running', startedAt: started }
      this.#host.emit('sessions')
    }
    lane.running = id
    this.#keepOpen()
    await this.#analyze(change, lane.analyzer)
    for (const each of [this.#main, this.#aside]) if (each.running === id) each.running = undefined

    const now = Date.now()
    const ms = now - started
    if (change.version > version && ms > 1000) this.#host.emit('log', `analyzed ${change.branch} in ${seconds(ms)}`)
    // Retry immediately after the first failure.
    const again = change.failures === 1
    const wait = again ? 0 : cooldown(ms, { onScreen: this.onScreen.has(id), stepDone: this.stepDone.has(id) })
    change.notBefore = wait && now + wait
  }

  async #analyze(change: WorktreeSession, analyzer: LaneAnalyzer): Promise<void> {
    const began = placeOf(change)
    const onProgress = (progress: AnalysisProgress) => {
      if (this.#isGone(change)) return
      change.progress = progress
      this.#host.emit('progress', { session: change.id, ...progress })
    }
    try {
      const atlas = await this.atlasFor(change.repo)
      const { base, version } = change
      const written = await analyzer.analyze(
        change.path,
        { base, status: change.status, atlas },
        // The page only shows the progress of the first one.
        version === 0 ? onProgress : undefined,
      )
      if (this.#isGone(change)) return
      // During a rebase, the commits between the old and the new base would look like part of the change.
      const isOutdated = version > 0 && change.base !== base && this.#queue.has(change.id)
      if (isOutdated) this.#putBack(change)
      else this.#land(change, written, began)
    } catch (error) {
      if (this.#isGone(change)) return
      // The worktree was deleted. Reset its state, in case it is created again before the next check.
      if (!existsSync(join(change.path, '.git'))) Object.assign(change, { fingerprint: undefined, checked: undefined })
      else if (error instanceof Preempted) this.#putBack(change)
      else this.#fail(change, error)
    }
  }

  #putBack(change: WorktreeSession): void {
    const { pending } = change
    if (pending) change.pending = { state: 'queued', since: pending.since, files: pending.files }
    this.#host.emit('sessions')
    this.enqueue(change)
  }

  /** Whether to ignore a result because the worktree was removed or the queue was stopped. */
  #isGone(change: WorktreeSession): boolean {
    return this.#stopped || this.#host.changes.get(change.id) !== change
  }

  #land(change: WorktreeSession, written: WrittenAnalysis, began: string): void {
    const { id, version, pending, analyzedAt = Date.now() } = change
    const reason = version > 0 ? `${written.summary.filesChanged} files changed` : 'new work detected'
    const editedMeanwhile = pending && this.#queue.has(id)
    const next = Math.max(version, this.#versions.get(id) ?? 0) + 1
    this.#versions.set(id, next)
    const place = placeOf(change)
    // If the worktree switched branches during the analysis, the result may belong to either branch.
    const noted = this.#names.note(id, place === began ? place : `${began} ${place}`, written.signs, change.path)
    const { name: changeName, before } = noted
    const until = Math.max(change.lastChange ?? 0, switchedAt(change.path))
    if (before) this.#host.changeReplaced(id, { before, now: changeName, until })
    Object.assign(change, {
      written,
      changeName,
      lastChange: Date.now(),
      readAt: analyzedAt,
      version: next,
      failures: 0,
      progress: undefined,
      analysisError: undefined,
      pending: editedMeanwhile ? { state: 'queued', since: analyzedAt, files: pending.files } : undefined,
    } satisfies Partial<WorktreeSession>)
    this.#host.emit('analysis', { session: id, version: change.version, reason })
    this.#host.emit('sessions')
  }

  #fail(change: WorktreeSession, cause: unknown): void {
    const error = messageOf(cause).split('\n')[0]!.slice(0, 240)
    this.#host.emit('log', `analysis of ${change.path} failed: ${error}`)
    change.progress = undefined
    // Most failures are temporary. Exceeded limits aren't, and a retry would block the others again.
    change.failures += cause instanceof LimitExceeded ? 2 : 1
    if (change.failures === 1) {
      this.#queue.add(change.id)
      return
    }
    Object.assign(change, { analysisError: error, pending: undefined } satisfies Partial<WorktreeSession>)
    this.#host.emit('analysis-error', { session: change.id, error })
    this.#host.emit('sessions')
  }
}

/**
 * Identifies where a change started: branch, base commit and worktree. `identityOf` tells a recreated worktree from the old
 * one, and `branchInHead` also notices a switch since the last check.
 */
const placeOf = ({ branch, base, head, path }: WorktreeSession) =>
  [branchInHead(path) ?? branch, base === 'HEAD' ? head : base, identityOf(path)].join('|')

/** Checks don't count the lines of a change before its first analysis, since most changes are never analyzed. */
async function countLines(change: WorktreeSession): Promise<void> {
  const { path, base, analyzedAt, statKey } = change
  // Without the counts, only the times of files show which ones are edited later.
  const stat = await readNumstat(path, base).catch(() => undefined)
  if (change.analyzedAt === analyzedAt) change.analyzedStat ??= stat
  if (change.statKey === statKey) change.stat ??= stat
}

const seconds = (ms: number) => `${(ms / 1000).toFixed(1)}s`
