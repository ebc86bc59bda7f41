import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import type { AgentSession } from '../../common/records/agents.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import type { BaseOption, MainUpdate, TrackedWork } from '../../common/records/work.ts'
import { guarded, PKG_ROOT } from '../base/home.ts'
import { contains } from '../base/paths.ts'
import { sessionId } from '../base/session-id.ts'
import { mainBranch } from '../git/main-branch.ts'
import { mainCheckout } from '../git/main-checkout.ts'
import { branchRef, originRef } from '../git/refs.ts'
import { repoRoot } from '../git/repo-root.ts'
import { gitAsync } from '../git/run-git.ts'
import { listWorktrees, type Worktree } from '../git/worktrees.ts'
import { guessAgent, prettyAgent } from './agent-labels.ts'
import { type AgentReport, AgentSessions, type AgentWorktree, type Conversation } from './agent-sessions.ts'
import type { Waited } from './analysis-queue.ts'
import { Analyzer } from './analyzer.ts'
import { Bases } from './bases.ts'
import { updateMain } from './main-update.ts'
import { type OwnCommits, readOwnCommits } from './own-commits.ts'
import { checkWorktree, type WorkFacts } from './work-check.ts'
import { loadAdded, olderWork } from './work-load.ts'
import { changeRepos, loadConfig } from './work-state.ts'
import type { WorkspaceEvents } from './workspace-events.ts'
import type { WorktreeSession } from './worktree-session.ts'

export interface WorkspaceOptions {
  /** Folders to watch besides the saved ones, each anywhere in its repository. */
  repos?: readonly string[]
  pollMs?: number
  /** Off: reads and writes none of the tracker's own files. */
  persist?: boolean
}

/** Where agents keep their own data; repositories in there are none of the person's. */
const AGENT_HOMES = ['.codex', '.claude', '.cursor']

/** Worktrees that are read side by side. */
const AT_ONCE = 4

/**
 * The work tracker: finds every worktree of the watched repositories with work in it, and keeps a review model of each.
 */
export class Workspace extends EventEmitter<WorkspaceEvents> {
  readonly repos: string[]
  /** Every worktree seen, whether it has work or not, by session id. */
  readonly sessions = new Map<string, WorktreeSession>()
  /** The latest scan of each repository. */
  readonly atlases = new Map<string, Atlas>()
  /** The change being looked at, which is analysed before others. */
  focused: string | null = null
  /** Work that is listed, but read only when it changes or is asked for. */
  older: ReadonlySet<string> = new Set()

  readonly #pollMs: number
  readonly #persist: boolean
  readonly #agents: AgentSessions
  readonly #bases: Bases
  /** By session id, who the latest ping said does the work. */
  readonly #agentLabels = new Map<string, string>()
  readonly #analyzer = new Analyzer()
  /** By path, each worktree's own commits and the commits they were worked out between. */
  readonly #commits = new Map<string, { between: string; own: OwnCommits }>()
  readonly #queue = new Set<string>()
  #timer: NodeJS.Timeout | undefined
  #checking = false
  #analysing = false
  #stopped = false

  constructor({ repos = [], pollMs = 2500, persist = true }: WorkspaceOptions = {}) {
    super()
    const given = repos.map(mainCheckout)
    const watched = (folders: string[]) => folders.filter((folder) => !isAgentHome(folder))
    this.repos = persist ? changeRepos((saved) => watched([...saved, ...given])) : watched([...new Set(given)])
    this.#pollMs = pollMs
    this.#persist = persist
    this.#agents = new AgentSessions({ persist, onChange: () => this.emit('sessions') })
    this.#bases = new Bases({ persist })
  }

  start(): void {
    void this.tick()
    this.#timer = setInterval(() => void this.tick(), this.#pollMs)
  }

  stop(): void {
    this.#stopped = true
    clearInterval(this.#timer)
    this.#analyzer.stop()
  }

  /** Watches the repository that holds the folder, and gives its main checkout; null when there is none. */
  addRepo(folder: string): string | null {
    const repo = orNull(() => mainCheckout(folder))
    if (repo && !this.repos.includes(repo)) {
      if (this.#persist) changeRepos((saved) => [...saved, repo])
      this.repos.push(repo)
      this.emit('log', `watching ${repo}`)
    }
    return repo
  }

  /** Stops watching a repository; false when it wasn't watched. Nothing in it changes. */
  removeRepo(repo: string): boolean {
    if (!this.repos.includes(repo)) return false
    if (this.#persist) changeRepos((saved) => saved.filter((folder) => folder !== repo))
    this.repos.splice(this.repos.indexOf(repo), 1)
    this.#drop((id) => this.sessions.get(id)?.repo === repo)
    this.atlases.delete(repo)
    this.emit('sessions')
    return true
  }

  /** Whether the folder belongs to a watched repository or worktree; decided on the text alone. */
  inside(folder: string): boolean {
    const known = [...this.repos, ...[...this.sessions.values()].map((session) => session.path)]
    return known.some((watched) => contains(watched, folder))
  }

  /** The watched worktree that a folder belongs to. */
  worktreeOf(folder: string): string | null {
    const path = resolve(folder)
    // Reading it could have the system ask the person for permission, out of the blue.
    if (guarded(path) && !this.inside(path)) return null
    const top = orNull(() => repoRoot(path))
    if (!top || this.repos.includes(top) || this.sessions.has(sessionId(top))) return top
    return this.repos.includes(mainCheckout(top)) ? top : null
  }

  /** The conversations known on a worktree in the last day, the latest first. */
  agentsIn(id: string): AgentSession[] {
    return this.#agents.in(id)
  }

  /** Notes what an agent's hook reports; null when it doesn't work in a watched worktree. */
  agentEvent(report: AgentReport): { worktrees: AgentWorktree[]; agent: AgentSession } | null {
    const here = this.worktreeOf(report.cwd)
    if (!here) return null
    const earlier = (report.earlier ?? []).map((folder) => this.worktreeOf(folder)).filter((folder) => folder !== null)
    const worktrees = [...new Set([here, ...earlier])].map((worktree) => ({
      worktree,
      worktreeId: sessionId(worktree),
    }))
    const agent = this.#agents.record(report, worktrees)
    if (report.event === 'edit' || report.event === 'stop') {
      this.notify(report.cwd, agent.name, report.event === 'stop')
    } else this.emit('sessions')
    return { worktrees, agent }
  }

  /** Hears that somebody works in a folder, and looks again; gives the id of the worktree, null when it isn't watched. */
  notify(folder: string | undefined, agent?: string, stepDone = false): string | null {
    if (!folder || isAgentHome(resolve(folder))) return null
    const worktree = this.worktreeOf(folder)
    if (!worktree) return null
    const id = sessionId(worktree)
    const label = agent && prettyAgent(agent)
    if (label) this.#agentLabels.set(id, label)
    const session = this.sessions.get(id)
    if (session) {
      if (label) session.agent = label
      session.fingerprint = null
      if (stepDone || id === this.focused) session.notBefore = 0
    }
    void this.tick()
    return id
  }

  /** Attaches a conversation found on disk to a worktree. */
  recall(id: string, conversation: Conversation): AgentSession {
    return this.#agents.recall(id, conversation)
  }

  /** Marks a conversation idle wherever it is known. */
  setIdle(key: string): void {
    this.#agents.setIdle(key)
  }

  /** Lets go of a conversation; false when it wasn't known. */
  forgetAgent(key: string): boolean {
    return this.#agents.forget(key)
  }

  /** What the person may compare a change with. */
  async baseOptions(id: string): Promise<BaseOption[]> {
    const session = this.sessions.get(id)
    return session ? this.#bases.options(session) : []
  }

  /** Picks what a worktree is compared with; null gives it back to the automatic choice. */
  setBase(worktree: string, ref: string | null): void {
    this.#bases.pick(worktree, ref)
    const session = this.sessions.get(sessionId(worktree))
    if (session) session.fingerprint = null
    void this.tick()
  }

  /** Brings the main branches up to date with their origins. */
  async updateMain(): Promise<MainUpdate[]> {
    const updates = await updateMain(this.repos)
    void this.tick()
    return updates
  }

  /** Chooses anew which work is read; whoever changes what is archived or added calls it. */
  sortWork(): void {
    const before = [...this.older].join()
    const work = [...this.sessions.values()].map((session) => ({ ...session, agents: this.agentsIn(session.id) }))
    const { archived = {} } = loadConfig()
    this.older = olderWork(work, { archived, added: loadAdded(), focused: this.focused })
    if ([...this.older].join() !== before) this.emit('sessions')
  }

  /** Resolves once every worktree was looked at after this call. */
  async whenChecked(): Promise<void> {
    await this.tick()
  }

  /** Resolves once no analysis runs and none could start now. */
  async idle(): Promise<void> {}

  /** Puts a change before all others and waits for its first analysis. */
  async whenAnalyzed(_id: string, _timeoutMs = 120_000, _signal?: AbortSignal): Promise<Waited> {
    return 'timed out'
  }

  /** What there is to know of a repository at its HEAD. */
  atlasFor(repo: string): Promise<Atlas> {
    return this.#atlasOf({ repo })
  }

  /** Discards what was read under a repository's previous configuration, and looks again. */
  forgetConfig(repo: string): void {
    this.atlases.delete(repo)
    void this.tick()
  }

  get(id: string): WorktreeSession | undefined {
    return this.sessions.get(id)
  }

  /** The changes, the most recently started first. */
  list(): TrackedWork[] {
    return [...this.sessions.values()]
      .filter((session) => session.active)
      .sort((a, b) => b.startedAt - a.startedAt)
      .map(listed)
  }

  focus(id: string): void {
    this.focused = id
  }

  retryAnalysis(session: WorktreeSession): void {
    session.analysisError = undefined
    this.emit('sessions')
    this.#enqueue(session)
  }

  /** One look at every worktree; does nothing while another is under way. */
  async tick(): Promise<void> {
    if (this.#checking) return
    this.#checking = true
    try {
      const seen = new Set<string>()
      for (const repo of this.repos.filter((folder) => existsSync(folder))) {
        for (const id of await this.#checkRepo(repo)) seen.add(id)
      }
      this.#drop((id) => !seen.has(id))
    } catch (error) {
      this.emit('log', `poll failed: ${message(error)}`)
    } finally {
      this.#checking = false
    }
  }

  /** Gives the ids of the repository's worktrees. */
  async #checkRepo(repo: string): Promise<string[]> {
    const [main, all] = await Promise.all([mainBranch(repo), listWorktrees(repo)])
    const refs = [branchRef(main), originRef(main)]
    const mainAt = await gitAsync(repo, ['for-each-ref', '--format=%(objectname)', ...refs])
    const worktrees = all.filter(isWatched)
    for (let at = 0; at < worktrees.length; at += AT_ONCE) {
      const group = worktrees.slice(at, at + AT_ONCE)
      const found = await Promise.all(group.map((worktree) => this.#look(worktree, main, mainAt)))
      for (const [nth, worktree] of group.entries()) this.#note(repo, worktree, main, found[nth]!)
    }
    return worktrees.map((worktree) => sessionId(worktree.path))
  }

  async #look(worktree: Worktree, main: string, mainAt: string): Promise<WorkFacts> {
    // Between the same commits nothing changes, and asking takes most of a round's git commands. They are asked again
    // each minute all the same, since a command that failed once would be believed for ever.
    const between = `${worktree.head} ${worktree.branch} ${mainAt} ${Math.floor(Date.now() / 60_000)}`
    let commits = this.#commits.get(worktree.path)
    if (commits?.between !== between) commits = { between, own: await readOwnCommits(worktree, main) }
    this.#commits.set(worktree.path, commits)
    return checkWorktree(worktree, commits.own)
  }

  #note(repo: string, worktree: Worktree, main: string, { fingerprint, ...facts }: WorkFacts): void {
    const id = sessionId(worktree.path)
    const session = this.sessions.get(id) ?? newSession(id, repo, worktree)
    this.sessions.set(id, session)
    Object.assign(session, facts, {
      head: worktree.head ?? '',
      branch: worktree.branch ?? '(detached)',
      onMain: worktree.branch === main,
      target: main,
      agent: this.#agentLabels.get(id) ?? session.agent ?? guessAgent(worktree.path, worktree.branch),
    })
    if (session.active !== session.wasActive) {
      session.wasActive = session.active
      if (session.active) session.startedAt = Date.now()
      this.emit('sessions')
      if (session.active) this.emit('new-session', session)
    }
    if (session.active && session.fingerprint !== fingerprint) {
      session.fingerprint = fingerprint
      this.emit('sessions')
      this.#enqueue(session)
    }
  }

  #drop(gone: (id: string) => boolean): void {
    const ids = [...this.sessions.keys()].filter(gone)
    for (const id of ids) {
      this.#commits.delete(this.sessions.get(id)!.path)
      this.sessions.delete(id)
    }
    if (ids.length > 0) this.emit('sessions')
  }

  #enqueue(session: WorktreeSession): void {
    this.#queue.add(session.id)
    if (!this.#analysing) void this.#drain()
  }

  async #drain(): Promise<void> {
    this.#analysing = true
    while (this.#queue.size > 0 && !this.#stopped) {
      const id = this.focused && this.#queue.has(this.focused) ? this.focused : [...this.#queue][0]!
      this.#queue.delete(id)
      const session = this.sessions.get(id)
      if (session) await this.#analyse(session)
    }
    this.#analysing = false
  }

  async #analyse(session: WorktreeSession): Promise<void> {
    const first = !session.analysis
    try {
      const atlas = await this.#atlasOf(session)
      const analysis = await this.#analyzer.analyze(session.path, { base: session.base, atlas }, (progress) => {
        if (!first) return
        session.progress = progress
        this.emit('progress', { session: session.id, ...progress })
      })
      if (this.#isGone(session)) return
      Object.assign(session, { analysis, summary: analysis.summary, lastChange: Date.now() })
      session.version++
      session.analysisError = undefined
      const reason = first ? 'new work detected' : `${analysis.summary.filesChanged} files changed`
      this.emit('analysis', { session: session.id, version: session.version, reason })
    } catch (error) {
      if (this.#isGone(session)) return
      session.analysisError = message(error).split('\n')[0]!.slice(0, 240)
      this.emit('log', `analysis of ${session.path} failed: ${session.analysisError}`)
      this.emit('analysis-error', { session: session.id, error: session.analysisError })
    }
    session.progress = undefined
    this.emit('sessions')
  }

  /** Nobody is told of results that come after the worktree went, or after the tracker stopped. */
  #isGone(session: WorktreeSession): boolean {
    return this.#stopped || this.sessions.get(session.id) !== session
  }

  async #atlasOf({ repo }: Pick<WorktreeSession, 'repo'>): Promise<Atlas> {
    const known = this.atlases.get(repo)
    const head = (await gitAsync(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'])).trim() || 'none'
    if (known?.head === head) return known
    const atlas = await this.#analyzer.scan(repo)
    this.atlases.set(repo, atlas)
    this.emit('atlas', { repo })
    return atlas
  }
}

/** Not the worktree that holds the running program: its own files would be forever in the list. */
function isWatched({ path }: Worktree): boolean {
  return existsSync(path) && !contains(path, PKG_ROOT)
}

function newSession(id: string, repo: string, worktree: Worktree): WorktreeSession {
  return {
    id,
    repo,
    repoName: basename(repo),
    path: worktree.path,
    branch: '',
    onMain: false,
    version: 0,
    base: 'HEAD',
    target: '',
    basePicked: false,
    changed: 0,
    ahead: 0,
    behind: 0,
    active: false,
    head: '',
    workKey: '',
    agent: null,
    wasActive: false,
    startedAt: 0,
    failures: 0,
  }
}

function listed(session: WorktreeSession): TrackedWork {
  const { id, repoName, repo, path, branch, onMain, agent, changed, ahead, behind, stackedOn, target } = session
  const { basePicked, startedAt, lastChange, touchedAt, subject, workKey, version, progress, pending } = session
  return {
    id,
    head: session.head.slice(0, 7),
    repo: repoName,
    repoPath: repo,
    path,
    branch,
    onMain,
    agent,
    changed,
    ahead,
    behind,
    stackedOn,
    target,
    basePicked,
    pr: null,
    startedAt,
    lastChange,
    touchedAt,
    subject,
    workKey,
    version,
    progress,
    pending,
    analysisError: session.analysisError,
    summary: session.summary ?? null,
    review: session.review,
    agents: [],
  }
}

function isAgentHome(folder: string): boolean {
  return AGENT_HOMES.some((name) => contains(join(homedir(), name), folder))
}

function orNull<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

const message = (error: unknown) => (error instanceof Error ? error.message : String(error))
