import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { attempt } from '../../../common/attempt.ts'
import { contains } from '../../base/files/paths.ts'
import { readAhead } from '../../base/read-ahead.ts'
import { sessionId } from '../../base/session-id.ts'
import { PKG_ROOT } from '../../base/state/home.ts'
import { refsStamp } from '../../git/history/refs-stamp.ts'
import type { Worktree } from '../../git/worktree/worktrees.ts'
import type { AnalysisHost } from '../queue/analysis-queue.ts'
import { guessAgent } from '../session/agent-labels.ts'
import { newSession, type WorktreeSession } from '../session/worktree-session.ts'
import { Attempts } from './attempts.ts'
import { type Edit, filesEditedSince, pendingEdits } from './edits.ts'
import { type RepoFacts, readRepo } from './work-facts.ts'
import type { WorkSorter } from './work-sorter.ts'
import { isQuiet, type Look, type LooksNeeds, lookAt } from './worktree-looks.ts'

export interface WorkCheckNeeds extends LooksNeeds {
  sessions: Map<string, WorktreeSession>
  /** Main checkouts; others may come and go during a check. */
  repos: readonly string[]
  /** By session id, the agent that the latest ping named. */
  pinged: ReadonlyMap<string, string>
  sorter: WorkSorter
  emit: AnalysisHost['emit']
}

/** Worktrees that are read side by side. */
const AT_ONCE = 4
/** A repository that takes longer is read beside the others, which no longer wait for it. */
const PATIENCE_MS = 20_000
/** The worktrees of a repository at rest are still gone through this often. */
const AT_REST_MS = 30_000
/** How long it may go unasked what git knows of a repository, although its files don't move: the longer it has been so. */
const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 10 * 60_000
/** For so long a stash counts as one that is taken up again. */
const ASIDE_MS = 5 * 60_000

interface KnownRepo {
  facts: RepoFacts
  /** Those of its worktrees that are looked at. */
  worktrees: readonly Worktree[]
  /** How git's own files stood when that was read, and until when it holds. */
  stamp: string
  pause: number
  until: number
  /** When every worktree was last gone through since. */
  seenAt?: number
}

/** Looks at the worktrees of every watched repository, and keeps a session for each. */
export class WorkCheck {
  readonly #needs: WorkCheckNeeds
  readonly #known = new Map<string, KnownRepo>()
  readonly #repoReads: Attempts
  readonly #looks: Attempts
  /** The repositories being read. */
  readonly #running = new Set<string>()
  #stopped = false

  constructor(needs: WorkCheckNeeds) {
    this.#needs = needs
    const log = (place: string, reason: string) => void needs.emit('log', `couldn't look at ${place}: ${reason}`)
    this.#repoReads = new Attempts(log)
    this.#looks = new Attempts(log)
  }

  /** Gives the number of worktrees seen. */
  async run(): Promise<number> {
    const { repos, watch } = this.#needs
    for (const repo of [...repos]) {
      if (!existsSync(repo)) this.#known.delete(repo)
      else if (!this.#running.has(repo)) await inTime(this.#checkRepo(repo))
    }
    for (const repo of this.#known.keys()) if (!repos.includes(repo)) this.#known.delete(repo)
    // Where git can't tell, what was there is taken to be there still.
    const seen = new Set([...this.#known.values()].flatMap(({ worktrees }) => worktrees.map(({ path }) => path)))
    if (!this.#stopped) {
      this.#dropUnseen(seen)
      watch.keepOnly(seen)
    }
    return seen.size
  }

  /** Why a repository, or one of its worktrees, can't be read now, if that is so. */
  troubleAt(repo: string): string | undefined {
    const { worktrees = [] } = this.#known.get(repo) ?? {}
    return this.#repoReads.reasonAt(repo) ?? worktrees.map(({ path }) => this.#looks.reasonAt(path)).find(Boolean)
  }

  /** What a check under way still finds is noted no more. */
  stop(): void {
    this.#stopped = true
  }

  async #checkRepo(repo: string): Promise<void> {
    this.#running.add(repo)
    try {
      const known = await this.#repoReads.at(repo, () => this.#read(repo))
      if (!known || this.#isAtRest(known)) return
      await this.#lookAround(known)
      known.seenAt = performance.now()
    } finally {
      this.#running.delete(repo)
    }
  }

  /** Asks git only when its own files have moved, or a worktree's folder came or went. */
  async #read(repo: string): Promise<KnownRepo> {
    const known = this.#known.get(repo)
    const stamp = refsStamp(repo)
    const now = performance.now()
    const isSame = known?.stamp === stamp && known.worktrees.length === watchedIn(known.facts).length
    if (isSame && now < known.until) return known
    const facts = await readRepo(repo)
    const pause = isSame ? Math.min(LONGEST_PAUSE_MS, 2 * known.pause) : FIRST_PAUSE_MS
    const found = { facts, worktrees: watchedIn(facts), stamp, pause, until: now + pause }
    this.#known.set(repo, found)
    return found
  }

  /** Whether nothing can have happened in a repository that its worktrees' watches don't tell. */
  #isAtRest({ facts, worktrees, seenAt = Number.NEGATIVE_INFINITY }: KnownRepo): boolean {
    if (performance.now() > seenAt + AT_REST_MS) return false
    const { sessions, watch } = this.#needs
    const own = [...sessions.values()].filter(({ repo }) => repo === facts.repo)
    const isQuietHere = (session: WorktreeSession) => watch.isWatched(session.path) && isQuiet(this.#needs, session)
    return own.length === worktrees.length && own.every(isQuietHere)
  }

  async #lookAround({ facts, worktrees }: KnownRepo): Promise<void> {
    const { sessions, repos } = this.#needs
    const { repo } = facts
    // What was just edited must not wait for dozens of others.
    const isPending = ({ path }: Worktree) => {
      const session = sessions.get(sessionId(path))
      return session !== undefined && !isQuiet(this.#needs, session)
    }
    const inOrder = [...new Set([...worktrees.filter(isPending), ...worktrees])]
    const onEdited = (session: WorktreeSession, edits: readonly Edit[]) => {
      if (!this.#stopped && session.active) this.#bringIn(session, session.stat, edits)
    }
    const read = (next: Worktree) => this.#looks.at(next.path, () => lookAt(this.#needs, facts, next, onEdited))
    for await (const [worktree, look] of readAhead(inOrder, AT_ONCE, read)) {
      // The repository may have been removed meanwhile.
      if (look && !this.#stopped && repos.includes(repo)) this.#note(repo, worktree, look)
    }
  }

  #note(repo: string, { path, branch }: Worktree, look: Look): void {
    const { sessions, pinged, bases, emit } = this.#needs
    const id = sessionId(path)
    const session = sessions.get(id) ?? newSession(id, repo, path)
    sessions.set(id, session)
    const { review } = look.identity
    const agent = review ? 'Review' : (pinged.get(id) ?? session.agent ?? guessAgent(path, branch))
    if (session.active && !look.shown.active && isPutAside(repo, session, look.shown.head)) {
      session.checked = undefined
      return
    }
    const shown = { ...look.shown, ...look.identity, agent }
    const moved = Object.entries(shown).some(
      ([key, now]) => !isDeepStrictEqual(session[key as keyof typeof shown], now),
    )
    const isRead = session.base === look.shown.base && session.analyzedAt !== look.analyzedAt
    const { active: wasActive } = session
    Object.assign(session, shown, { stat: look.stat, statKey: look.statKey })

    const { active } = session
    if (active && !wasActive) session.startedAt = Date.now()
    if (active !== wasActive || (active && moved)) emit('sessions')
    if (active && !wasActive) emit('new-session', session)

    // Somebody may have asked for another look while this one was under way.
    const isAnswered = session.lookRequests === look.lookRequests
    const isOutdated = !isAnswered && look.picked !== bases.picked(path, branch)
    if (active && !isOutdated && session.fingerprint !== look.fingerprint) {
      session.fingerprint = look.fingerprint
      // What the look found is in an analysis that began meanwhile.
      if (isRead) session.analyzedStat = look.stat
      else this.#bringIn(session, look.stat, look.edits)
    }
    // Work that comes back is read again, even if it is what it was: nothing of it is queued any more.
    if (!active) Object.assign(session, { fingerprint: undefined, pending: undefined })
    session.checked = isAnswered ? { sig: look.sig, at: look.at, lookRequests: look.lookRequests } : undefined
  }

  /** The work isn't what was read last. */
  #bringIn(session: WorktreeSession, stat: Look['stat'] = new Map(), edits: readonly Edit[]): void {
    const { sorter, emit } = this.#needs
    const { version, analyzedStat, analyzedAt, pending } = session
    const files = version > 0 ? filesEditedSince({ stat: analyzedStat, at: analyzedAt }, stat, edits) : []
    if (files.length > 0) {
      session.pending = pendingEdits(pending, files, Date.now())
      emit('sessions')
    }
    sorter.bringIn(session.id)
  }

  #dropUnseen(seen: ReadonlySet<string>): void {
    const { sessions, emit } = this.#needs
    const gone = [...sessions.values()].filter((session) => !seen.has(session.path))
    for (const { id } of gone) sessions.delete(id)
    if (gone.length > 0) emit('sessions')
  }
}

/**
 * An agent puts its edits aside to try something without them, and soon takes them up again. Until then whoever reads them isn't
 * sent elsewhere.
 */
function isPutAside(repo: string, { head, touchedAt = 0 }: WorktreeSession, headNow: string): boolean {
  const stashedAt = attempt(() => statSync(join(repo, '.git/refs/stash')).mtimeMs) ?? 0
  return head === headNow && stashedAt > touchedAt && Date.now() - stashedAt < ASIDE_MS
}

/** Not the worktree that holds the running program: its own files would be forever in the list. */
function watchedIn({ worktrees }: RepoFacts): Worktree[] {
  return worktrees.filter(({ path }) => existsSync(path) && !contains(path, PKG_ROOT))
}

async function inTime(work: Promise<void>): Promise<void> {
  const late = new AbortController()
  const patience = wait(PATIENCE_MS, undefined, { signal: late.signal, ref: false }).catch(() => {})
  await Promise.race([work, patience])
  late.abort()
}
