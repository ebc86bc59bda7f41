import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { changeIdOf } from '../../base/change-id.ts'
import { contains } from '../../base/files/paths.ts'
import { readAhead } from '../../base/read-ahead.ts'
import { PKG_ROOT } from '../../base/state/home.ts'
import { refsStamp } from '../../git/history/refs-stamp.ts'
import { stashedAt } from '../../git/history/stash.ts'
import type { Worktree } from '../../git/worktree/worktrees.ts'
import { guessAgent } from '../change/agent-labels.ts'
import { storedStart, storeStarts } from '../change/start-times.ts'
import { newSession, type WorktreeSession } from '../change/worktree-session.ts'
import type { AnalysisHost } from '../queue/analysis-queue.ts'
import { Backoff } from './backoff.ts'
import type { ChangeLoader } from './change-loader.ts'
import { type Edit, filesEditedSince, pendingEdits } from './edits.ts'
import { type RepoFacts, readRepo } from './work-facts.ts'
import { checkWorktree, isQuiet, type WorktreeCheck, type WorktreeCheckNeeds } from './worktree-check.ts'

export interface WorkCheckNeeds extends WorktreeCheckNeeds {
  changes: Map<string, WorktreeSession>
  /** The watched main checkouts. The list may change during a check. */
  repos: readonly string[]
  /** The agent named by the latest notification, by change id. */
  pinged: ReadonlyMap<string, string>
  loader: ChangeLoader
  emit: AnalysisHost['emit']
  /** Whether to keep the order of the list over a restart. */
  persist: boolean
}

/** How many worktrees to check in parallel. */
const AT_ONCE = 4
/** After this time, the check continues with the next repository while a slow one finishes in parallel. */
const PATIENCE_MS = 20_000
/** How often to check the worktrees of a repository without any events. */
const AT_REST_MS = 30_000
/**
 * How long to trust what git said about a repository while its git folder doesn't change. The time doubles with each
 * unchanged answer.
 */
const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 10 * 60_000
/** A stash younger than this is expected to be restored. */
const STASHED_MS = 5 * 60_000

interface KnownRepo {
  facts: RepoFacts
  /** The worktrees to check; see `watchedIn`. */
  worktrees: readonly Worktree[]
  /** `stamp` is the state of the git folder when `facts` were read; `until` is when they expire. */
  stamp: string
  pause: number
  until: number
  /** When all worktrees were last checked. */
  seenAt?: number
}

/** Checks all worktrees of the watched repositories and updates their changes. */
export class WorkCheck {
  readonly #needs: WorkCheckNeeds
  readonly #known = new Map<string, KnownRepo>()
  readonly #repoReads: Backoff
  readonly #looks: Backoff
  /** Repositories with a check in progress. */
  readonly #running = new Set<string>()
  /** When the work in worktrees began, by change id, until it is stored. */
  readonly #starts = new Map<string, number | undefined>()
  #stopped = false

  constructor(needs: WorkCheckNeeds) {
    this.#needs = needs
    const log = (place: string, reason: string) => void needs.emit('log', `couldn't look at ${place}: ${reason}`)
    this.#repoReads = new Backoff(log)
    this.#looks = new Backoff(log)
  }

  /** Returns the number of worktrees. */
  async run(): Promise<number> {
    const { repos, watch } = this.#needs
    for (const repo of [...repos]) {
      if (!existsSync(repo)) this.#known.delete(repo)
      else if (!this.#running.has(repo)) await inTime(this.#checkRepo(repo))
    }
    for (const repo of this.#known.keys()) if (!repos.includes(repo)) this.#known.delete(repo)
    // If git fails for a repository, keep its known worktrees.
    const seen = new Set([...this.#known.values()].flatMap(({ worktrees }) => worktrees.map(({ path }) => path)))
    if (!this.#stopped) {
      this.#dropUnseen(seen)
      watch.keepOnly(seen)
    }
    return seen.size
  }

  /** Returns why a repository or one of its worktrees can't be read, or undefined. */
  troubleAt(repo: string): string | undefined {
    const { worktrees = [] } = this.#known.get(repo) ?? {}
    return this.#repoReads.failureOf(repo) ?? worktrees.map(({ path }) => this.#looks.failureOf(path)).find(Boolean)
  }

  /** A check in progress continues, but its results are ignored. */
  stop(): void {
    this.#stopped = true
  }

  async #checkRepo(repo: string): Promise<void> {
    this.#running.add(repo)
    try {
      const known = await this.#repoReads.attempt(repo, () => this.#read(repo))
      if (!known || this.#isAtRest(known)) return
      await this.#checkAll(known)
      known.seenAt = performance.now()
      if (this.#needs.persist && this.#starts.size > 0) storeStarts(this.#starts)
      this.#starts.clear()
    } finally {
      this.#running.delete(repo)
    }
  }

  /** Runs git only if the repository's git folder has changed or a worktree folder was added or removed. */
  async #read(repo: string): Promise<KnownRepo> {
    const known = this.#known.get(repo)
    const stamp = refsStamp(repo)
    const now = performance.now()
    const isSame = known?.stamp === stamp && known.worktrees.length === watchedIn(known.facts).length
    if (isSame && now < known.until) return known
    const facts = await readRepo(repo, known?.facts)
    const pause = isSame ? Math.min(LONGEST_PAUSE_MS, 2 * known.pause) : FIRST_PAUSE_MS
    const found = { facts, worktrees: watchedIn(facts), stamp, pause, until: now + pause }
    this.#known.set(repo, found)
    return found
  }

  /** Whether the check can be skipped because file events would have reported any edit. */
  #isAtRest({ facts, worktrees, seenAt = Number.NEGATIVE_INFINITY }: KnownRepo): boolean {
    if (performance.now() > seenAt + AT_REST_MS) return false
    const { changes, watch } = this.#needs
    const own = [...changes.values()].filter(({ repo }) => repo === facts.repo)
    const isQuietHere = (change: WorktreeSession) => watch.isWatched(change.path) && isQuiet(this.#needs, change)
    return own.length === worktrees.length && own.every(isQuietHere)
  }

  async #checkAll({ facts, worktrees }: KnownRepo): Promise<void> {
    const { changes, repos } = this.#needs
    const { repo } = facts
    // Check edited worktrees first.
    const isPending = ({ path }: Worktree) => {
      const change = changes.get(changeIdOf(path))
      return change !== undefined && !isQuiet(this.#needs, change)
    }
    const inOrder = [...new Set([...worktrees.filter(isPending), ...worktrees])]
    const onEdited = (change: WorktreeSession, edits: readonly Edit[]) => {
      if (!this.#stopped && change.active) this.#load(change, change.stat, edits)
    }
    const read = (next: Worktree) =>
      this.#looks.attempt(next.path, () => checkWorktree(this.#needs, facts, next, onEdited))
    for await (const [worktree, check] of readAhead(inOrder, AT_ONCE, read)) {
      // The user may have removed the repository in the meantime.
      if (check && !this.#stopped && repos.includes(repo)) this.#note(repo, worktree, check)
    }
  }

  #note(repo: string, worktree: Worktree, check: WorktreeCheck): void {
    const { path, branch } = worktree
    const { changes, pinged, bases, emit } = this.#needs
    const id = changeIdOf(path)
    const known = changes.get(id)
    const change = known ?? newSession(id, repo, path)
    changes.set(id, change)
    const { review } = check.identity
    const agent = review ? 'Review' : (pinged.get(id) ?? guessAgent(path, branch))
    change.isStashed = change.active && !check.shown.active && isStashed(change, worktree)
    if (change.isStashed) {
      // Forget the fingerprint, so that the change is analyzed again once the edits are back.
      Object.assign(change, { checked: undefined, fingerprint: undefined, pending: undefined })
      return
    }
    const shown = { ...check.shown, ...check.identity, agent }
    const moved = Object.entries(shown).some(([key, now]) => !isDeepStrictEqual(change[key as keyof typeof shown], now))
    const isRead = change.base === check.shown.base && change.analyzedAt !== check.analyzedAt
    const { active: wasActive } = change
    // Another fingerprint leads to an analysis, which shows whether it is the same work on another branch.
    const isOther = change.branch && change.branch !== shown.branch && change.fingerprint !== check.fingerprint
    if (isOther) change.switchedAt = check.at
    Object.assign(change, shown, { stat: check.stat, statKey: check.statKey })

    const { active } = change
    if (active !== wasActive) change[active ? 'startedAt' : 'endedAt'] = Date.now()
    if (active !== wasActive || !known) this.#noteStart(change, !known)
    if (active !== wasActive || (active && moved)) emit('sessions')
    if (active && !wasActive) emit('new-session', change)

    // A check requested during this one needs another run.
    const isAnswered = change.checkRequests === check.checkRequests
    const isOutdated = !isAnswered && check.picked !== bases.picked(path, branch)
    if (active && !isOutdated && change.fingerprint !== check.fingerprint) {
      change.fingerprint = check.fingerprint
      // An analysis that started during the check already contains these edits.
      if (isRead) change.analyzedStat = check.stat ?? change.analyzedStat
      else this.#load(change, check.stat, check.edits)
    }
    // Forget the fingerprint, so that the change is analyzed again if the same edits come back.
    if (!active) Object.assign(change, { fingerprint: undefined, pending: undefined })
    change.checked = isAnswered ? { sig: check.sig, at: check.at, checkRequests: check.checkRequests } : undefined
  }

  /** `isFound` means that this is the first check of the worktree, in which work may have begun long ago. */
  #noteStart(change: WorktreeSession, isFound: boolean): void {
    const { id, active, startedAt, touchedAt = startedAt } = change
    const { persist } = this.#needs
    if (active) change.begunAt = isFound ? (persist && storedStart(id)) || touchedAt : startedAt
    this.#starts.set(id, active ? change.begunAt : undefined)
  }

  #load(change: WorktreeSession, stat: WorktreeCheck['stat'], edits: readonly Edit[]): void {
    const { loader, emit } = this.#needs
    const { analyzedStat, analyzedAt, pending } = change
    // The first analysis may still be running. It doesn't contain these edits.
    const files = analyzedAt ? filesEditedSince({ stat: analyzedStat, at: analyzedAt }, stat, edits) : []
    if (files.length > 0) {
      change.pending = pendingEdits(pending, files, Date.now())
      emit('sessions')
    }
    loader.load(change.id)
  }

  #dropUnseen(seen: ReadonlySet<string>): void {
    const { changes, emit } = this.#needs
    const gone = [...changes.values()].filter((change) => !seen.has(change.path))
    for (const { id } of gone) changes.delete(id)
    if (gone.length > 0) emit('sessions')
  }
}

/**
 * Whether the edits of a worktree are in a fresh stash. Agents stash edits to test without them and restore them soon after.
 * Until then, the change stays listed, so that its reader isn't sent to another one.
 */
function isStashed({ path, head, touchedAt = 0 }: WorktreeSession, now: Worktree): boolean {
  if (head !== now.head) return false
  const at = stashedAt(path, now.branch)
  // Git stores the time in seconds.
  return at + 1000 > touchedAt && Math.abs(Date.now() - at) < STASHED_MS
}

/** Leaves out the checkout that Quillo itself runs from. */
function watchedIn({ worktrees }: RepoFacts): Worktree[] {
  return worktrees.filter(({ path }) => existsSync(path) && !contains(path, PKG_ROOT))
}

async function inTime(work: Promise<void>): Promise<void> {
  const late = new AbortController()
  const patience = wait(PATIENCE_MS, undefined, { signal: late.signal, ref: false }).catch(() => {})
  await Promise.race([work, patience])
  late.abort()
}
