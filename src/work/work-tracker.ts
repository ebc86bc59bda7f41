import { EventEmitter } from 'node:events'
import type { AgentSession } from '../../common/records/agents.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import type { BaseOption, ChangeInfo, MainUpdate } from '../../common/records/work.ts'
import { changeIdOf } from '../base/change-id.ts'
import { contains } from '../base/files/paths.ts'
import { messageOf } from '../base/message-of.ts'
import { mainCheckout } from '../git/worktree/main-checkout.ts'
import { type AgentReport, AgentSessions, type AgentWorktree, type Conversation } from './agent-sessions.ts'
import { Bases } from './bases/bases.ts'
import { updateMain } from './bases/main-update.ts'
import { PullRequests } from './bases/pull-requests.ts'
import { prettyAgent } from './change/agent-labels.ts'
import type { TrackerEvents } from './change/tracker-events.ts'
import { forgetGone } from './change/work-state.ts'
import type { WorktreeSession } from './change/worktree-session.ts'
import { changeInfo } from './change-info.ts'
import { ChangeLoader } from './check/change-loader.ts'
import { CoalescedRuns } from './check/coalesced-runs.ts'
import { WorkCheck } from './check/work-check.ts'
import { AnalysisQueue, type WaitResult } from './queue/analysis-queue.ts'
import { type WatchOptions, WorktreeWatch } from './watch/worktree-watch.ts'
import { WatchedFolders } from './watched-folders.ts'

export interface WorkTrackerOptions extends WatchOptions {
  /** Folders to watch besides the saved ones, each anywhere in its repository. */
  repos?: readonly string[]
  pollMs?: number
  /** Off: reads and writes none of the tracker's own files. */
  persist?: boolean
}

/** Agents tell of every tool they use, and a look at all worktrees keeps the engine busy for a while. */
const PINGS_MS = 1000
/** Who saves one file often saves another. */
const SETTLE_MS = 50
const SLOW_MS = 3000
const FORGET_MS = 30 * 24 * 60 * 60 * 1000

/**
 * The work tracker: finds every worktree of the watched repositories with work in it, and keeps a review model of each.
 */
export class WorkTracker extends EventEmitter<TrackerEvents> {
  /** Every worktree seen, whether it has work or not, by session id. */
  readonly changes = new Map<string, WorktreeSession>()

  readonly #folders: WatchedFolders
  readonly #bases: Bases
  readonly #prs: PullRequests
  readonly #agents: AgentSessions
  /** By session id, the agent that the latest ping named. */
  readonly #pinged = new Map<string, string>()
  readonly #watch: WorktreeWatch
  readonly #queue: AnalysisQueue
  readonly #loader = new ChangeLoader((id) => this.#enqueue(id))
  readonly #check: WorkCheck
  readonly #rounds = new CoalescedRuns(() => this.#round())
  readonly #pollMs: number
  #timer: NodeJS.Timeout | undefined
  /** The look that a ping asked for, and when the last such look began. */
  #soon: NodeJS.Timeout | undefined
  #lookedAt = Number.NEGATIVE_INFINITY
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
      // What nobody looks at can wait for the next regular look.
      onDirty: (path) => this.#queue.onScreen.has(changeIdOf(path)) && this.#lookSoon(SETTLE_MS),
    })
    const host = {
      changes,
      emit,
      check: () => this.tick(),
      focusMoved: () => this.sortWork(),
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
    })
    this.#pollMs = pollMs
  }

  /** Looks at every worktree now, and then again and again. */
  start(): void {
    // Going through all folders would keep people waiting for the list. Once a worktree is watched, it is looked at again.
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

  /** One look at every worktree. While one is under way, resolves at once and has another one follow it. */
  tick(): Promise<void> {
    return this.#rounds.request()
  }

  /** Has the next look at a worktree bring its work in again, even if it is what it was. */
  requestCheck(id: string): void {
    const change = this.changes.get(id)
    if (change) change.checkRequests++
  }

  /** Resolves once every worktree was looked at after this call. */
  whenChecked(): Promise<void> {
    return this.#rounds.nextRun()
  }

  /** The changes, the most recently started first. */
  list(): ChangeInfo[] {
    return [...this.changes.values()]
      .filter((change) => change.active)
      .sort((a, b) => b.startedAt - a.startedAt)
      .map((change) => {
        const { id, repo, branch } = change
        const pr = this.#prs.of(repo, branch)
        return changeInfo(change, { pr, agents: this.agentsIn(id), older: this.older.has(id) })
      })
  }

  get(id: string): WorktreeSession | undefined {
    return this.changes.get(id)
  }

  /** The main checkouts of the watched repositories. */
  get repos(): string[] {
    return this.#folders.repos
  }

  /** Watches the repository that holds the folder, and gives its main checkout; null when there is none. */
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

  /** Why a repository can't be read, in a sentence, if that is so for any. */
  get trouble(): string | undefined {
    return this.repos.flatMap((repo) => {
      const reason = this.#check.troubleAt(repo)
      return reason === undefined ? [] : `Quillo can't read ${repo}: ${reason}.`
    })[0]
  }

  /** Stops watching a repository; false when it wasn't watched. Nothing on disk changes. */
  removeRepo(repo: string): boolean {
    if (!this.#folders.remove(repo)) return false
    for (const change of this.#of(repo)) this.changes.delete(change.id)
    this.#queue.drop(repo)
    this.emit('sessions')
    return true
  }

  /** Whether the folder belongs to a watched repository or worktree; decided on the text alone. */
  isWatched(folder: string): boolean {
    return this.#folders.inside(folder)
  }

  /** The watched worktree that a folder belongs to. */
  worktreeOf(folder: string): string | null {
    return this.#folders.worktreeOf(folder)
  }

  /** The worktree seen that a folder lies in, or would, if it is there; of several, the one inside the others. */
  innermostWorktree(folder: string): string | undefined {
    const holding = [...this.changes.values()].map(({ path }) => path).filter((path) => contains(path, folder))
    return holding.sort((a, b) => b.length - a.length)[0]
  }

  /** The conversations known on a worktree in the last day, the latest first. */
  agentsIn(id: string): AgentSession[] {
    return this.#agents.in(id)
  }

  /** A conversation by its key, if it is known on any worktree. */
  agent(key: string): AgentSession | undefined {
    return this.#agents.find(key)
  }

  /** Notes what an agent's hook reports; null when the agent doesn't work in a watched worktree. */
  agentEvent(report: AgentReport): { worktrees: AgentWorktree[]; agent: AgentSession } | null {
    const { cwd, earlier = [], event } = report
    const [here] = [cwd, ...earlier].flatMap((folder) => this.worktreeOf(folder) ?? [])
    if (!here || this.#agents.isStranger(report, changeIdOf(here))) {
      this.#agents.follow(report)
      return null
    }
    const folders = new Set([here, ...earlier.flatMap((folder) => this.worktreeOf(folder) ?? [])])
    const worktrees = [...folders].map((worktree) => ({ worktree, worktreeId: changeIdOf(worktree) }))
    const agent = this.#agents.record(report, worktrees)
    if (event === 'edit' || event === 'stop') this.notify(cwd, agent.name, event === 'stop')
    this.emit('sessions')
    return { worktrees, agent }
  }

  /**
   * Hears that an agent works in a folder, and has that work read again soon; before all others when a step is done. Gives
   * the worktree's session id, null when it isn't watched.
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
    // An edit that nobody looks at can wait for the next regular look.
    if (!change || stepDone || this.#queue.onScreen.has(id)) this.#lookSoon()
    return id
  }

  /** Attaches a conversation found on disk to a worktree. */
  recall(id: string, conversation: Conversation): AgentSession {
    return this.#agents.recall(id, conversation)
  }

  /** Attaches a conversation to one more worktree than the one it works in; nothing when it works in none. */
  lend(id: string, key: string): AgentSession | undefined {
    const isHere = (change: WorktreeSession) =>
      this.agentsIn(change.id).some((agent) => agent.key === key && !agent.elsewhere)
    const home = [...this.changes.values()].find(isHere)
    return home && this.#agents.lend(id, key, { worktree: home.path, worktreeId: home.id })
  }

  /** When a conversation last reported anything, in milliseconds. */
  heardAt(key: string): number {
    return this.#agents.heardAt(key)
  }

  /** Marks a conversation idle wherever it is known. */
  setIdle(key: string): void {
    this.#agents.setIdle(key)
  }

  /** Marks a conversation as at work wherever it is known. */
  setWorking(key: string): void {
    this.#agents.setWorking(key)
  }

  /** Forgets what was noted of worktrees that are gone, once nobody has needed it for long. */
  forgetGone(): void {
    const isGone = (id: string) => !this.changes.has(id)
    forgetGone(isGone, Date.now() - FORGET_MS)
    this.#agents.prune(isGone)
  }

  /** Lets go of a conversation; false when it wasn't known. */
  forgetAgent(key: string): boolean {
    return this.#agents.forget(key)
  }

  /** What the person may compare a change with. */
  async baseOptions(id: string): Promise<BaseOption[]> {
    const change = this.changes.get(id)
    return change ? this.#bases.options(change) : []
  }

  /** Picks what a worktree's branch is compared with; null gives it back to the automatic choice. */
  setBase(worktree: string, ref: string | null): void {
    const id = changeIdOf(worktree)
    this.#bases.pick(worktree, ref, this.changes.get(id)?.branch)
    this.requestCheck(id)
    void this.tick()
  }

  /** Brings the main branches up to date with their origins, and has the work beside them read again. */
  async updateMain(): Promise<MainUpdate[]> {
    const updates: MainUpdate[] = []
    for (const repo of [...this.repos]) {
      const update = await updateMain(repo)
      if (!update) continue
      updates.push(update)
      this.#lookAgainIn(repo)
    }
    void this.tick()
    return updates
  }

  /** Ids of work that is listed, but read only when it changes or is asked for. */
  get older(): ReadonlySet<string> {
    return this.#loader.older
  }

  /** Whether every worktree was seen once. Until then, work that exists may be missing here. */
  get isSorted(): boolean {
    return this.#loader.isSorted
  }

  /** Chooses anew which work is read. Whoever changes what is archived or added calls it. */
  sortWork(): void {
    // Before that, the first round does.
    if (this.isSorted) this.#sort()
  }

  #sort(): void {
    const work = [...this.changes.values()].map(({ id, repo, active, review, touchedAt, workKey }) => {
      return { id, repo, active, review, touchedAt, workKey, agents: active ? this.agentsIn(id) : [] }
    })
    if (this.#loader.sort(work, this.#queue.onScreen)) this.emit('sessions')
  }

  /** The last change that was opened. */
  get focused(): string | null {
    return this.#queue.focused
  }

  /** Marks the change that a page shows, which is read before others. */
  focus(id: string, page?: string): void {
    if (!this.#queue.onScreen.has(id)) this.#lookSoon()
    this.#queue.focus(id, page)
  }

  /** Hears that a page was closed. */
  leave(page: string): void {
    this.#queue.leave(page)
  }

  /** Resolves once no analysis runs and none could start now. */
  idle(): Promise<void> {
    return this.#queue.idle()
  }

  /** Puts a change before all others until it is analysed as it stands now. */
  whenAnalyzed(id: string, timeoutMs?: number, signal?: AbortSignal): Promise<WaitResult> {
    return this.#queue.whenAnalyzed(id, timeoutMs, signal)
  }

  retryAnalysis(change: WorktreeSession): void {
    this.#queue.retryAnalysis(change)
  }

  /** The latest atlas of each repository. */
  get atlases(): ReadonlyMap<string, Atlas> {
    return this.#queue.atlases
  }

  /** A repository's atlas at its HEAD. */
  atlasFor(repo: string): Promise<Atlas> {
    return this.#queue.atlasFor(repo)
  }

  /** Discards what was read under a repository's previous configuration, and has it read again. */
  forgetConfig(repo: string): void {
    this.#queue.forgetConfig(repo)
    this.#lookAgainIn(repo)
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

  #lookSoon(afterMs = 0): void {
    this.#soon ??= setTimeout(
      () => {
        this.#soon = undefined
        this.#lookedAt = performance.now()
        void this.tick()
      },
      Math.max(afterMs, this.#lookedAt + PINGS_MS - performance.now()),
    ).unref()
  }

  #lookAgainIn(repo: string): void {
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
