import { EventEmitter } from 'node:events'
import type { AgentSession } from '../../common/records/agents.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import type { BaseOption, ChangeInfo, MainUpdate } from '../../common/records/work.ts'
import { changeIdOf } from '../base/change-id.ts'
import { contains } from '../base/files/paths.ts'
import { messageOf } from '../base/message-of.ts'
import { mainCheckout } from '../git/worktree/main-checkout.ts'
import { type AgentReport, AgentSessions, type AgentWorktree } from './agent-sessions.ts'
import { Bases } from './bases/bases.ts'
import { updateMain } from './bases/main-update.ts'
import { PullRequests } from './bases/pull-requests.ts'
import { prettyAgent } from './change/agent-labels.ts'
import type { Replacement } from './change/change-names.ts'
import type { TrackerEvents } from './change/tracker-events.ts'
import { forgetGone } from './change/work-state.ts'
import type { WorktreeSession } from './change/worktree-session.ts'
import { changeInfo, ownSubjects } from './change-info.ts'
import { ChangeLoader } from './check/change-loader.ts'
import { CoalescedRuns } from './check/coalesced-runs.ts'
import { WorkCheck } from './check/work-check.ts'
import { AnalysisQueue, type WaitResult } from './queue/analysis-queue.ts'
import { type WatchOptions, WorktreeWatch } from './watch/worktree-watch.ts'
import { WatchedFolders } from './watched-folders.ts'

export interface WorkTrackerOptions extends WatchOptions {
  /** Folders to watch besides the saved ones. Each may be anywhere in its repository. */
  repos?: readonly string[]
  pollMs?: number
  /** If false, the tracker neither reads nor writes its own files. */
  persist?: boolean
}

/**
 * The minimum time between extra checks. Agents report every tool call, and a check keeps the engine busy for a while.
 */
const PINGS_MS = 1000
/** How long to wait after a file event, since most programs write a file in several steps. */
const SETTLE_MS = 2
const SLOW_MS = 3000
const FORGET_MS = 30 * 24 * 60 * 60 * 1000

/** The agents' conversations, without the functions that need to know the worktrees. */
type KnownAgents = Pick<
  AgentSessions,
  'in' | 'find' | 'lastEditor' | 'recall' | 'lastReportAt' | 'setIdle' | 'setWorking' | 'forget'
>

/** Finds the changes in all watched repositories, and keeps their analyses up to date. */
export class WorkTracker extends EventEmitter<TrackerEvents> {
  /** All known worktrees, with or without a change, by change id. */
  readonly changes = new Map<string, WorktreeSession>()

  readonly #folders: WatchedFolders
  readonly #bases: Bases
  readonly #prs: PullRequests
  readonly #agents: AgentSessions
  /** The agent named by the latest notification, by change id. */
  readonly #pinged = new Map<string, string>()
  readonly #watch: WorktreeWatch
  readonly #queue: AnalysisQueue
  readonly #loader = new ChangeLoader((id) => this.#enqueue(id))
  readonly #check: WorkCheck
  readonly #rounds = new CoalescedRuns(() => this.#round())
  readonly #pollMs: number
  #timer: NodeJS.Timeout | undefined
  /** The next extra check, and when the last one started. */
  #soon: NodeJS.Timeout | undefined
  #checkedAt = Number.NEGATIVE_INFINITY
  #stopped = false

  constructor({ repos = [], pollMs = 2500, persist = true, ...watching }: WorkTrackerOptions = {}) {
    super()
    const { changes } = this
    const emit = this.emit.bind(this)
    const changed = () => void emit('sessions')
    this.#folders = new WatchedFolders({ given: repos, persist, changes })
    this.#bases = new Bases({ persist })
    this.#prs = new PullRequests(changed)
    this.#agents = new AgentSessions({ persist, onChange: changed })
    this.#watch = new WorktreeWatch({
      ...watching,
      // A change that no page shows can wait for the next regular check.
      onDirty: (path) => this.#queue.onScreen.has(changeIdOf(path)) && this.#checkSoon(SETTLE_MS),
    })
    const host = {
      changes,
      emit,
      check: () => this.tick(),
      focusMoved: () => this.sortWork(),
      changeReplaced: (id: string, names: Replacement) => this.#agents.swapEdits(id, names),
    }
    this.#queue = new AnalysisQueue(host, { persist })
    this.#check = new WorkCheck({
      changes,
      repos: this.repos,
      watch: this.#watch,
      bases: this.#bases,
      prs: this.#prs,
      pinged: this.#pinged,
      wanted: this.#queue,
      loader: this.#loader,
      emit,
      persist,
    })
    this.#pollMs = pollMs
  }

  /** Calls all listeners. Only logs their errors, which would otherwise fail the analysis or the check that reports. */
  override emit<K>(name: K | keyof TrackerEvents, ...event: K extends keyof TrackerEvents ? TrackerEvents[K] : never) {
    const listeners = this.rawListeners(name as keyof TrackerEvents)
    for (const listener of listeners) {
      try {
        Reflect.apply(listener, this, event)
      } catch (error) {
        if (name !== 'log') this.emit('log', messageOf(error))
      }
    }
    return listeners.length > 0
  }

  /** Checks all worktrees now and then regularly. */
  start(): void {
    // On Linux, start file events only after the first check: walking through all folders would delay the list.
    this.#watch.isOn = !this.#watch.needsIgnored
    void this.tick().then(() => {
      this.#watch.isOn = !this.#stopped
    })
    this.#timer = setInterval(() => void this.tick(), this.#pollMs)
  }

  stop(): void {
    this.#stopped = true
    clearInterval(this.#timer)
    clearTimeout(this.#soon)
    this.#rounds.stop()
    this.#check.stop()
    this.#watch.stop()
    this.#queue.stop()
  }

  /** Checks all worktrees. If a check is already running, resolves at once, and another check follows. */
  tick(): Promise<void> {
    return this.#rounds.request()
  }

  /** Makes the next check start a new analysis, even without edits. */
  requestCheck(id: string): void {
    const change = this.changes.get(id)
    if (change) change.checkRequests++
  }

  /** Resolves when all worktrees have been checked after this call. */
  whenChecked(): Promise<void> {
    return this.#rounds.nextRun()
  }

  /** Returns the changes, most recently started first. */
  list(): ChangeInfo[] {
    const active = [...this.changes.values()].filter((change) => change.active)
    const subjects = ownSubjects(active)
    return active
      .sort((a, b) => b.begunAt - a.begunAt)
      .map((change) => {
        const { id, repo, branch } = change
        const pr = this.#prs.of(repo, branch)
        const older = this.older.has(id)
        const agentEditedAt = this.#agents.lastEditAt(id)
        return changeInfo(change, { pr, agents: this.agents.in(id), older, subject: subjects.get(id), agentEditedAt })
      })
  }

  get(id: string): WorktreeSession | undefined {
    return this.changes.get(id)
  }

  /** Paths of the main checkouts. */
  get repos(): string[] {
    return this.#folders.repos
  }

  /** Watches the repository that contains a folder. Returns its main checkout, or null if there is none. */
  addRepo(folder: string): string | null {
    let repo: string
    try {
      repo = mainCheckout(folder)
    } catch {
      return null
    }
    if (this.#folders.add(repo)) this.emit('log', `watching ${repo}`)
    return repo
  }

  /** The reason why a repository can't be read, as a sentence for the user. */
  get trouble(): string | undefined {
    return this.repos.flatMap((repo) => {
      const reason = this.#check.troubleAt(repo)
      return reason === undefined ? [] : `Quillo can't read ${repo}: ${reason}.`
    })[0]
  }

  /** Stops watching a repository. Returns false if it wasn't watched. Deletes nothing on disk. */
  removeRepo(repo: string): boolean {
    if (!this.#folders.remove(repo)) return false
    for (const change of this.#of(repo)) this.changes.delete(change.id)
    this.#queue.drop(repo)
    this.emit('atlas', { repo, removed: true })
    this.emit('sessions')
    return true
  }

  /** Whether a folder belongs to a watched repository or worktree. Compares paths without reading the disk. */
  isWatched(folder: string): boolean {
    return this.#folders.inside(folder)
  }

  worktreeOf(folder: string): string | null {
    return this.#folders.worktreeOf(folder)
  }

  /** Returns the innermost known worktree whose path contains the folder. The folder needn't exist. */
  innermostWorktree(folder: string): string | undefined {
    const holding = [...this.changes.values()].map(({ path }) => path).filter((path) => contains(path, folder))
    return holding.sort((a, b) => b.length - a.length)[0]
  }

  get agents(): KnownAgents {
    return this.#agents
  }

  /** Records the event of an agent's hook. Returns null if the agent doesn't work on a watched worktree. */
  agentEvent(report: AgentReport): { worktrees: AgentWorktree[]; agent: AgentSession } | null {
    const { cwd, earlier = [], event, edited } = report
    const folders = new Set([cwd, edited, ...earlier].flatMap((folder) => (folder && this.worktreeOf(folder)) || []))
    const worktrees = [...folders].map((worktree) => ({ worktree, worktreeId: changeIdOf(worktree) }))
    const [here] = worktrees
    const changed = edited && this.worktreeOf(edited)
    const place = worktrees.find(({ worktree }) => worktree === changed)
    if (!here || this.#agents.isStranger(report, here.worktreeId, place?.worktreeId)) {
      this.#agents.follow(report)
      return null
    }
    const agent = this.#agents.record(report, worktrees, place?.worktreeId)
    if (event === 'edit' || event === 'stop') {
      const { worktree, worktreeId } = place ?? here
      // Name the change after the agent that has made it, not after one that only reads it.
      this.notify(worktree, this.agents.in(worktreeId)[0]?.name, event === 'stop')
    }
    this.emit('sessions')
    return { worktrees, agent }
  }

  /**
   * Called when an agent has worked in a folder. Requests a new analysis, with priority if `stepDone`. Returns the
   * change id, or null if the folder isn't watched.
   */
  notify(folder: string | undefined, agent?: string, stepDone = false): string | null {
    if (!folder) return null
    const worktree = this.worktreeOf(folder)
    if (!worktree) return null
    const id = changeIdOf(worktree)
    const label = agent && prettyAgent(agent)
    if (label) this.#pinged.set(id, label)
    const change = this.changes.get(id)
    if (change) {
      if (label) change.agent = label
      this.requestCheck(id)
      this.#queue.agentWorked(change, stepDone)
    }
    // Edits that no page shows can wait for the next regular check.
    if (!change || stepDone || this.#queue.onScreen.has(id)) this.#checkSoon()
    return id
  }

  /** Lists a conversation on another change, too. Returns undefined if it isn't working on any. */
  lend(id: string, key: string): AgentSession | undefined {
    const isHere = (change: WorktreeSession) =>
      this.agents.in(change.id).some((agent) => agent.key === key && !agent.elsewhere)
    const home = [...this.changes.values()].find(isHere)
    return home && this.#agents.lend(id, key, { worktree: home.path, worktreeId: home.id })
  }

  /**
   * Lists a conversation on the change where its subagent works, so that it receives the comments there. `edited`: the
   * subagent has changed a file.
   */
  noteHelper(id: string, key: string, edited: boolean): void {
    if (!this.agents.in(id).some((agent) => agent.key === key)) this.lend(id, key)
    this.#agents.noteHelper(id, key, edited)
  }

  /** Deletes old conversations, and the marks of worktrees that have been gone for a while. */
  forgetGone(): void {
    const isGone = (id: string) => !this.changes.has(id)
    forgetGone(isGone, Date.now() - FORGET_MS)
    this.#agents.prune(isGone)
  }

  async baseOptions(id: string): Promise<BaseOption[]> {
    const change = this.changes.get(id)
    return change ? this.#bases.options(change) : []
  }

  /** Sets the base of a worktree's current branch; null restores the automatic choice. */
  setBase(worktree: string, ref: string | null): void {
    const id = changeIdOf(worktree)
    this.#bases.pick(worktree, ref, this.changes.get(id)?.branch)
    this.requestCheck(id)
    void this.tick()
  }

  /** Fetches the main branches of all repositories, and analyzes their changes again. */
  async updateMain(): Promise<MainUpdate[]> {
    const updates: MainUpdate[] = []
    for (const repo of [...this.repos]) {
      const update = await updateMain(repo)
      if (!update) continue
      updates.push(update)
      this.#checkAgainIn(repo)
    }
    void this.tick()
    return updates
  }

  /** Ids of changes that are listed but not analyzed. */
  get older(): ReadonlySet<string> {
    return this.#loader.older
  }

  /** Whether all worktrees have been checked once. Until then, changes may be missing. */
  get isSorted(): boolean {
    return this.#loader.isSorted
  }

  /** Decides again which changes to analyze. Call this when the archive or the list of added changes has changed. */
  sortWork(): void {
    // Otherwise, the first check does it.
    if (this.isSorted) this.#sort()
  }

  #sort(): void {
    const work = [...this.changes.values()].map(({ id, repo, active, review, touchedAt, workKey }) => {
      return { id, repo, active, review, touchedAt, workKey, agents: active ? this.agents.in(id) : [] }
    })
    if (this.#loader.sort(work, this.#queue.onScreen)) this.emit('sessions')
  }

  /** The id of the change that was opened last. */
  get focused(): string | null {
    return this.#queue.focused
  }

  /** Called when a page shows a change, which then has priority. */
  focus(id: string, page?: string): void {
    if (!this.#queue.onScreen.has(id)) this.#checkSoon()
    this.#queue.focus(id, page)
  }

  /** Called when a page was closed. */
  leave(page: string): void {
    this.#queue.leave(page)
  }

  /** Resolves when no analysis is running and none could start now. */
  idle(): Promise<void> {
    return this.#queue.idle()
  }

  /** Analyzes a change before all others. Resolves when its current state is analyzed. */
  whenAnalyzed(id: string, timeoutMs?: number, signal?: AbortSignal): Promise<WaitResult> {
    return this.#queue.whenAnalyzed(id, timeoutMs, signal)
  }

  retryAnalysis(change: WorktreeSession): void {
    this.#queue.retryAnalysis(change)
  }

  get atlases(): ReadonlyMap<string, Atlas> {
    return this.#queue.atlases
  }

  /** Returns the atlas of a repository at HEAD. */
  atlasFor(repo: string): Promise<Atlas> {
    return this.#queue.atlasFor(repo)
  }

  /** Discards the results of a repository's previous configuration, and analyzes its changes again. */
  forgetConfig(repo: string): void {
    this.#queue.forgetConfig(repo)
    this.#checkAgainIn(repo)
    void this.tick()
  }

  async #round(): Promise<void> {
    const began = Date.now()
    try {
      const seen = await this.#check.run()
      if (this.#stopped) return
      this.#sort()
      const took = Date.now() - began
      if (took > SLOW_MS) this.emit('log', `checking ${seen} worktrees took ${(took / 1000).toFixed(1)}s`)
    } catch (error) {
      this.emit('log', `poll failed: ${messageOf(error)}`)
    }
  }

  #checkSoon(afterMs = 0): void {
    this.#soon ??= setTimeout(
      () => {
        this.#soon = undefined
        this.#checkedAt = performance.now()
        void this.tick()
      },
      Math.max(afterMs, this.#checkedAt + PINGS_MS - performance.now()),
    ).unref()
  }

  #checkAgainIn(repo: string): void {
    for (const { id } of this.#of(repo)) this.requestCheck(id)
  }

  #of(repo: string): WorktreeSession[] {
    return [...this.changes.values()].filter((change) => change.repo === repo)
  }

  #enqueue(id: string): void {
    const change = this.changes.get(id)
    if (change) this.#queue.enqueue(change)
  }
}
