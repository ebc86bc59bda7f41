import { existsSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { PKG_ROOT } from '../../base/home.ts'
import { contains } from '../../base/paths.ts'
import { readAhead } from '../../base/read-ahead.ts'
import { sessionId } from '../../base/session-id.ts'
import type { Worktree } from '../../git/worktrees.ts'
import type { AnalysisHost } from '../queue/analysis-queue.ts'
import { guessAgent } from '../session/agent-labels.ts'
import { newSession, type WorktreeSession } from '../session/worktree-session.ts'
import { readRepo } from './work-facts.ts'
import type { WorkLoad } from './work-load.ts'
import { editedSince, pendingEdits } from './work-signals.ts'
import { type Look, type LooksNeeds, lookAt } from './worktree-looks.ts'

export interface WorkCheckNeeds extends LooksNeeds {
  sessions: Map<string, WorktreeSession>
  /** Main checkouts; others may come and go during a check. */
  repos: readonly string[]
  /** By session id, the agent that the latest ping named. */
  pinged: ReadonlyMap<string, string>
  load: WorkLoad
  emit: AnalysisHost['emit']
}

/** Worktrees that are read side by side. */
const AT_ONCE = 4

/** Looks at the worktrees of every watched repository, and keeps a session for each. */
export class WorkCheck {
  readonly #needs: WorkCheckNeeds
  #stopped = false

  constructor(needs: WorkCheckNeeds) {
    this.#needs = needs
  }

  /** Gives the number of worktrees seen. */
  async run(): Promise<number> {
    const { repos, watch } = this.#needs
    const seen = new Set<string>()
    for (const repo of [...repos]) if (existsSync(repo)) await this.#checkRepo(repo, seen)
    if (!this.#stopped) {
      this.#dropUnseen(seen)
      watch.keepOnly(seen)
    }
    return seen.size
  }

  /** What a check under way still finds is noted no more. */
  stop(): void {
    this.#stopped = true
  }

  async #checkRepo(repo: string, seen: Set<string>): Promise<void> {
    const { sessions, watch, repos } = this.#needs
    const facts = await readRepo(repo)
    const worktrees = facts.worktrees.filter(isWatched)
    for (const { path } of worktrees) seen.add(path)
    // What was just edited must not wait for dozens of others.
    const isPending = ({ path }: Worktree) => watch.isDirty(path) || sessions.get(sessionId(path))?.fingerprint === null
    const inOrder = [...new Set([...worktrees.filter(isPending), ...worktrees])]
    for await (const [worktree, look] of readAhead(inOrder, AT_ONCE, (next) => lookAt(this.#needs, facts, next))) {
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
    const shown = { ...look.shown, ...look.identity, agent }
    const moved = Object.entries(shown).some(
      ([key, now]) => !isDeepStrictEqual(session[key as keyof typeof shown], now),
    )
    Object.assign(session, shown, { stat: look.stat, statKey: look.statKey })

    const { active, wasActive } = session
    session.wasActive = active
    if (active && !wasActive) session.startedAt = Date.now()
    if (active !== wasActive || (active && moved)) emit('sessions')
    if (active && !wasActive) emit('new-session', session)

    // Somebody may have asked for another look while this one was under way.
    const again = session.fingerprint === null
    const isOutdated = again && look.picked !== bases.picked(path)
    if (active && !isOutdated && session.fingerprint !== look.fingerprint) this.#bringIn(session, look)
    // Work that comes back is read again, even if it is what it was: nothing of it is queued any more.
    if (!active) Object.assign(session, { fingerprint: undefined, pending: undefined })
    if (again) session.fingerprint = null
    session.checked = again ? undefined : { sig: look.sig, at: look.at, fingerprint: session.fingerprint }
  }

  /** The work isn't what was read last. */
  #bringIn(session: WorktreeSession, { fingerprint, stat, edits }: Look): void {
    const { load, emit } = this.#needs
    session.fingerprint = fingerprint
    const { analysis, analyzedStat, analyzedAt, pending } = session
    const files = analysis ? editedSince({ stat: analyzedStat, at: analyzedAt }, stat, edits) : []
    if (files.length > 0) {
      session.pending = pendingEdits(pending, files, Date.now())
      emit('sessions')
    }
    load.bringIn(session.id)
  }

  #dropUnseen(seen: ReadonlySet<string>): void {
    const { sessions, emit } = this.#needs
    const gone = [...sessions.values()].filter((session) => !seen.has(session.path))
    for (const { id } of gone) sessions.delete(id)
    if (gone.length > 0) emit('sessions')
  }
}

/** Not the worktree that holds the running program: its own files would be forever in the list. */
function isWatched({ path }: Worktree): boolean {
  return existsSync(path) && !contains(path, PKG_ROOT)
}
