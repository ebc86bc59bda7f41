import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { Atlas } from '../../common/records/atlas.ts'
import type {
  AnalysisErrorEvent,
  AnalysisEvent,
  AtlasEvent,
  ProgressEvent,
} from '../../common/records/engine-events.ts'
import type { TrackedWork } from '../../common/records/work.ts'
import { PKG_ROOT } from '../base/home.ts'
import { contains } from '../base/paths.ts'
import { sessionId } from '../base/session-id.ts'
import { mainBranch } from '../git/main-branch.ts'
import { mainCheckout } from '../git/main-checkout.ts'
import { branchRef, originRef } from '../git/refs.ts'
import { gitAsync } from '../git/run-git.ts'
import { listWorktrees, type Worktree } from '../git/worktrees.ts'
import { Analyzer } from './analyzer.ts'
import { type OwnCommits, readOwnCommits } from './own-commits.ts'
import { checkWorktree, type WorkFacts } from './work-check.ts'
import { changeRepos } from './work-state.ts'
import type { WorktreeSession } from './worktree-session.ts'

export interface WorkspaceOptions {
  /** Folders to watch besides the saved ones, each anywhere in its repository. */
  repos?: readonly string[]
  pollMs?: number
  /** Off: reads and writes none of the tracker's own files. */
  persist?: boolean
}

interface WorkspaceEvents {
  log: [text: string]
  /** The list of changes is another one now. */
  sessions: []
  'new-session': [WorktreeSession]
  analysis: [AnalysisEvent]
  'analysis-error': [AnalysisErrorEvent]
  progress: [ProgressEvent]
  atlas: [AtlasEvent]
}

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

  readonly #pollMs: number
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
    this.repos = persist ? changeRepos((saved) => [...saved, ...given]) : [...new Set(given)]
    this.#pollMs = pollMs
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

  async #atlasOf({ repo }: WorktreeSession): Promise<Atlas> {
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

const message = (error: unknown) => (error instanceof Error ? error.message : String(error))
