import type { EventEmitter } from 'node:events'
import { existsSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Atlas } from '../../../common/records/atlas.ts'
import { messageOf } from '../../base/message-of.ts'
import { loadPerProcessor } from '../../base/programs/load.ts'
import { identityOf } from '../../git/worktree/repo-root.ts'
import { ChangeNames } from '../session/change-names.ts'
import type { WorkspaceEvents } from '../session/workspace-events.ts'
import type { WorktreeSession } from '../session/worktree-session.ts'
import type { WrittenAnalysis } from '../session/written-analysis.ts'
import { Analyzer, MadeRoom, TookTooMuch } from './analyzer.ts'
import { Atlases } from './atlases.ts'
import { deferred, isOver, nextWait, pickNext } from './queue-rules.ts'
import { Screens } from './screens.ts'

/** What the queue needs of the work tracker. */
export interface AnalysisHost {
  readonly sessions: ReadonlyMap<string, WorktreeSession>
  emit: EventEmitter<WorkspaceEvents>['emit']
  /** One look at every worktree; may return at once when one is under way. */
  check(): Promise<void>
  /** Another change is being looked at. */
  focusMoved(): void
}

export interface QueueOptions {
  /** Off: nothing is stored, nor put off while the machine is busy. */
  persist?: boolean
  loadPerProcessor?: () => number
  /** Starts what analyses run in, one at a time. */
  startAnalyzer?: () => LaneAnalyzer
  /** How long an analysis may keep others waiting. */
  patienceMs?: number
}

type LaneAnalyzer = Pick<Analyzer, 'analyze' | 'scan' | 'stop' | 'isShared' | 'makeRoom'>

/** Runs one analysis after the other. */
interface Lane {
  analyzer: LaneAnalyzer
  loop?: Promise<void>
  running?: string
  /** Starts it again when the first change that waits may go. */
  wake?: NodeJS.Timeout
  /** Ends the analyzer when there was nothing to do for long. */
  rest?: NodeJS.Timeout
}

/** An analysis under way. */
interface Running {
  session: WorktreeSession
  run: Promise<void>
}

/** How a wait for the analysis of a change ended. */
export type Waited = 'analyzed' | 'failed' | 'no changes' | 'cancelled' | 'timed out'

const BUSY = 1.2
const BUSY_WAIT_MS = 60_000
const LOOK_AGAIN_MS = 500
const PATIENCE_MS = 10_000
/** Among changes that take long, an analysis may keep the others waiting for so many times as long. */
const PATIENCE_ASIDE = 6
const REST_MS = 10 * 60_000

/** Decides which change is analysed next and when, and keeps one atlas for each repository. */
export class AnalysisQueue {
  /** Work that somebody waits for: looked at in each check, and analysed before everything else. */
  readonly urgent = new Set<string>()
  /** Work whose agent has just finished a step. */
  readonly stepDone = new Set<string>()

  readonly #screens = new Screens()
  readonly #host: AnalysisHost
  readonly #machineLoad: () => number
  readonly #patienceMs: number
  readonly #main: Lane
  /** For changes that once kept others waiting for too long, and repositories of which a scan did. */
  readonly #aside: Lane
  readonly #slow = new Set<string>()
  readonly #atlases: Atlases
  readonly #queue = new Set<string>()
  /**
   * The last version of each change. Pages may know it, so a worktree that is made anew in the same place counts on from it.
   */
  readonly #versions = new Map<string, number>()
  readonly #names: ChangeNames
  #stopped = false

  constructor(host: AnalysisHost, options: QueueOptions = {}) {
    this.#host = host
    this.#machineLoad = options.persist === false ? () => 0 : (options.loadPerProcessor ?? loadPerProcessor)
    this.#patienceMs = options.patienceMs ?? PATIENCE_MS
    this.#names = new ChangeNames({ persist: options.persist ?? true })
    const { startAnalyzer = () => new Analyzer() } = options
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

  /** The changes being looked at. */
  get onScreen(): ReadonlySet<string> {
    return this.#screens.changes
  }

  /** The last change that was opened. */
  get focused(): string | null {
    return this.#screens.latest
  }

  /** The latest scan of each repository. */
  get atlases(): ReadonlyMap<string, Atlas> {
    return this.#atlases.latest
  }

  enqueue(session: WorktreeSession): void {
    this.#queue.add(session.id)
    this.#start()
  }

  /** Marks the change that a page shows, which then waits for nothing but others of its kind. */
  focus(id: string, page?: string): void {
    if (!this.#screens.show(id, page)) return
    this.#host.focusMoved()
    this.#hurry(id)
  }

  /** Hears that a page was closed. */
  leave(page: string): void {
    this.#screens.leave(page)
  }

  /** Hears that an agent works on a change: once a step is done, or while somebody looks, its next analysis needn't wait. */
  agentWorked(session: WorktreeSession, isStepDone: boolean): void {
    if (isStepDone) this.stepDone.add(session.id)
    if (isStepDone || this.onScreen.has(session.id)) session.notBefore = 0
  }

  /** Resolves once no analysis runs and none could start now. */
  async idle(): Promise<void> {
    for (const { loop } of [this.#main, this.#aside]) if (loop) return loop.then(() => this.idle())
  }

  /** Puts a change before all others until it is analysed as it stands now. */
  async whenAnalyzed(id: string, timeoutMs = 120_000, signal?: AbortSignal): Promise<Waited> {
    const started = Date.now()
    try {
      while (Date.now() < started + timeoutMs) {
        if (signal?.aborted) return 'cancelled'
        // Each time, since another wait for the same change may have ended.
        this.urgent.add(id)
        this.#hurry(id)
        await this.#host.check()
        const session = this.#host.sessions.get(id)
        if (session?.checked && session.checked.at >= started) {
          if (!session.active) return 'no changes'
          const isDone = !this.#queue.has(id) && this.#main.running !== id && this.#aside.running !== id
          if (isDone && session.analysisError) return 'failed'
          if (isDone && session.version > 0) return 'analyzed'
        }
        await delay(LOOK_AGAIN_MS)
      }
      return 'timed out'
    } finally {
      this.urgent.delete(id)
    }
  }

  /** Forgets that a change's analysis failed, and queues it again. */
  retryAnalysis(session: WorktreeSession): void {
    Object.assign(session, { analysisError: undefined, failures: 0, notBefore: 0 })
    this.#host.emit('sessions')
    this.enqueue(session)
  }

  /** What there is to know of a repository at its HEAD. */
  atlasFor(repo: string): Promise<Atlas> {
    return this.#atlases.at(repo)
  }

  /** Discards what was read of a repository under its previous configuration. */
  forgetConfig(repo: string): void {
    this.#atlases.drop(repo)
    try {
      rmSync(join(repo, '.quillmap', 'atlas.json'), { force: true })
    } catch {
      // A scan that finds its own old result is no reason to refuse the new configuration.
    }
  }

  /** Forgets the atlas of a repository that is no longer watched. */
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

  /** A change that was to wait for its next analysis no longer does, also when nothing of it is queued yet. */
  #hurry(id: string): void {
    const session = this.#host.sessions.get(id)
    if (!session || (session.notBefore ?? 0) <= Date.now()) return
    session.notBefore = 0
    if (this.#queue.has(id)) this.enqueue(session)
  }

  #start(): void {
    if (this.#stopped) return
    for (const lane of [this.#main, this.#aside]) if (this.#queued(lane).length > 0) lane.loop ??= this.#drain(lane)
  }

  /** Does what there is to do in a lane, after what is under way there. */
  async #drain(lane: Lane, begun?: Running): Promise<void> {
    // Whatever else is queued in this turn takes part in the choice.
    await null
    clearTimeout(lane.rest)
    try {
      for (let now = begun ?? this.#begin(lane); now; now = this.#begin(lane)) {
        const isInTheWay = await this.#isInTheWay(now, lane)
        if (isInTheWay && lane === this.#main && this.#putAside(now)) continue
        if (isInTheWay) lane.analyzer.makeRoom()
        await now.run
      }
    } finally {
      lane.loop = undefined
      if (lane === this.#aside) lane.rest = setTimeout(() => lane.analyzer.stop(), REST_MS).unref()
    }
  }

  #begin(lane: Lane): Running | undefined {
    const session = this.#next(lane)
    return session && { session, run: this.#run(session, lane) }
  }

  /** Resolves with true as soon as an analysis has kept others waiting for too long, and with false when it ends before. */
  async #isInTheWay({ session: { id, repo }, run }: Running, lane: Lane): Promise<boolean> {
    const ended = new AbortController()
    void run.finally(() => ended.abort())
    const pause = (ms: number) => delay(ms, undefined, { signal: ended.signal, ref: false }).catch(() => {})
    const othersWait = () => {
      // They would wait for the same scan.
      const isOther = (other: WorktreeSession) =>
        this.#atlases.isScanning(repo) ? other.repo !== repo : other.id !== id
      return this.#queued(lane).some((other) => isOver(other.notBefore) && isOther(other))
    }
    const patience = this.#patienceMs * (lane === this.#main ? 1 : PATIENCE_ASIDE)
    await pause(patience)
    while (!ended.signal.aborted && !othersWait()) await pause(patience / 30)
    return !ended.signal.aborted
  }

  /**
   * Has a change read beside the others from now on. Tells whether its present analysis goes on there; else it has to begin
   * anew when it is its turn.
   */
  #putAside(now: Running): boolean {
    const { id, repo, path } = now.session
    const [main, aside] = [this.#main, this.#aside]
    this.#host.emit('log', `reads ${path} beside the others, since it takes long`)
    this.#slow.add(this.#atlases.isScanning(repo) ? repo : id)
    if (aside.loop || main.analyzer.isShared) return false
    clearTimeout(aside.rest)
    const { analyzer } = main
    main.analyzer = aside.analyzer
    Object.assign(aside, { analyzer, running: id, loop: this.#drain(aside, now) })
    main.running = undefined
    return true
  }

  #queued(lane: Lane): WorktreeSession[] {
    const sessions = [...this.#queue].flatMap((id) => this.#host.sessions.get(id) ?? [])
    const isSlow = ({ id, repo }: WorktreeSession) => this.#slow.has(id) || this.#slow.has(repo)
    return sessions.filter((session) => isSlow(session) === (lane === this.#aside))
  }

  /** The change to analyse now. When all of them wait, the loop starts again as soon as the first one may go. */
  #next(lane: Lane): WorktreeSession | undefined {
    if (this.#stopped) return undefined
    const now = Date.now()
    const { sessions } = this.#host
    // Work that was undone has nothing to read. The next check that finds some queues it again.
    for (const id of this.#queue) if (!sessions.get(id)?.active) this.#queue.delete(id)
    const queued = this.#queued(lane)
    const isReady = ({ notBefore }: WorktreeSession) => isOver(notBefore, now)
    if (this.#machineLoad() > BUSY) {
      for (const session of deferred(queued.filter(isReady), this)) session.notBefore = now + BUSY_WAIT_MS
    }
    const next = pickNext(queued.filter(isReady), this)
    clearTimeout(lane.wake)
    if (!next && queued.length > 0) {
      const first = Math.min(...queued.map(({ notBefore = 0 }) => notBefore))
      lane.wake = setTimeout(() => this.#start(), Math.max(100, first - now)).unref()
    }
    return next
  }

  async #run(session: WorktreeSession, lane: Lane): Promise<void> {
    const { id, version } = session
    const started = Date.now()
    this.#queue.delete(id)
    this.stepDone.delete(id)
    // What is edited from now on belongs to the next analysis.
    Object.assign(session, { analyzedStat: session.stat, analyzedAt: started })
    if (session.pending) {
      session.pending = { ...session.pending, state: 'running', startedAt: started }
      this.#host.emit('sessions')
    }
    lane.running = id
    await this.#analyze(session, lane.analyzer)
    for (const each of [this.#main, this.#aside]) if (each.running === id) each.running = undefined

    const now = Date.now()
    const ms = now - started
    if (session.version > version && ms > 1000) this.#host.emit('log', `analyzed ${session.branch} in ${seconds(ms)}`)
    // One that failed for the first time is tried again at once.
    const again = session.failures === 1
    const wait = again ? 0 : nextWait(ms, { onScreen: this.onScreen.has(id), stepDone: this.stepDone.has(id) })
    session.notBefore = wait && now + wait
  }

  async #analyze(session: WorktreeSession, analyzer: LaneAnalyzer): Promise<void> {
    const isFirst = session.version === 0
    const began = placeOf(session)
    try {
      const atlas = await this.atlasFor(session.repo)
      const written = await analyzer.analyze(session.path, { base: session.base, atlas }, (progress) => {
        if (!isFirst || this.#isGone(session)) return
        session.progress = progress
        this.#host.emit('progress', { session: session.id, ...progress })
      })
      if (!this.#isGone(session)) this.#land(session, written, began)
    } catch (error) {
      if (this.#isGone(session)) return
      // The next check finds the worktree gone; one that is made there again before that is read again.
      if (!existsSync(join(session.path, '.git')))
        Object.assign(session, { fingerprint: undefined, checked: undefined })
      else if (error instanceof MadeRoom) this.#putBack(session)
      else this.#fail(session, error)
    }
  }

  #putBack(session: WorktreeSession): void {
    const { pending } = session
    if (pending) session.pending = { state: 'queued', since: pending.since, files: pending.files }
    this.#host.emit('sessions')
    this.enqueue(session)
  }

  /** Nobody is told of results that come after the worktree went, or after the tracker stopped. */
  #isGone(session: WorktreeSession): boolean {
    return this.#stopped || this.#host.sessions.get(session.id) !== session
  }

  #land(session: WorktreeSession, written: WrittenAnalysis, began: string): void {
    const { id, version, pending, analyzedAt = Date.now() } = session
    const reason = version > 0 ? `${written.summary.filesChanged} files changed` : 'new work detected'
    const editedMeanwhile = pending && this.#queue.has(id)
    const next = Math.max(version, this.#versions.get(id) ?? 0) + 1
    this.#versions.set(id, next)
    const place = placeOf(session)
    Object.assign(session, {
      written,
      // Read while the worktree went elsewhere, it may be of either place.
      change: this.#names.note(id, place === began ? place : `${began} ${place}`, written.signs, session.path),
      lastChange: Date.now(),
      version: next,
      failures: 0,
      progress: undefined,
      analysisError: undefined,
      pending: editedMeanwhile ? { state: 'queued', since: analyzedAt, files: pending.files } : undefined,
    } satisfies Partial<WorktreeSession>)
    this.#host.emit('analysis', { session: id, version: session.version, reason })
    this.#host.emit('sessions')
  }

  #fail(session: WorktreeSession, cause: unknown): void {
    const error = messageOf(cause).split('\n')[0]!.slice(0, 240)
    this.#host.emit('log', `analysis of ${session.path} failed: ${error}`)
    session.progress = undefined
    // Most failures don't repeat. What took too much would do so again, and keep all others waiting.
    session.failures += cause instanceof TookTooMuch ? 2 : 1
    if (session.failures === 1) {
      this.#queue.add(session.id)
      return
    }
    Object.assign(session, { analysisError: error, pending: undefined } satisfies Partial<WorktreeSession>)
    this.#host.emit('analysis-error', { session: session.id, error })
    this.#host.emit('sessions')
  }
}

/** Where a change began: its branch, the commit before it, and the worktree, which may be made anew under the same path. */
const placeOf = ({ branch, base, head, path }: WorktreeSession) =>
  [branch, base === 'HEAD' ? head : base, identityOf(path)].join('|')

const seconds = (ms: number) => `${(ms / 1000).toFixed(1)}s`
