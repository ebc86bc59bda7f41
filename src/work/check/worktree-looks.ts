import { setImmediate as nextTurn } from 'node:timers/promises'
import { sessionId } from '../../base/session-id.ts'
import { fullRef } from '../../git/history/refs.ts'
import type { Worktree } from '../../git/worktree/worktrees.ts'
import { chooseBase } from '../bases/base-choice.ts'
import { commitAt } from '../bases/base-finder.ts'
import type { Bases } from '../bases/bases.ts'
import type { PullRequests } from '../bases/pull-requests.ts'
import type { Wanted } from '../queue/queue-rules.ts'
import { readReview } from '../review/review.ts'
import type { WorktreeSession } from '../session/worktree-session.ts'
import type { WorktreeWatch } from '../watch/worktree-watch.ts'
import { type Edit, isEditedSince } from './edits.ts'
import { findEdits, isAsBefore, type RepoFacts, readWork, type WorkFacts } from './work-facts.ts'

export interface LooksNeeds {
  sessions: ReadonlyMap<string, WorktreeSession>
  wanted: Readonly<Wanted>
  watch: WorktreeWatch
  bases: Bases
  prs: PullRequests
}

/** What a look at a worktree told. */
export interface Look extends WorkFacts {
  identity: Pick<WorktreeSession, 'branch' | 'onMain' | 'basePicked' | 'review'>
  /** The base that the person had picked. */
  picked?: string
  /** The worktree's signature when the look began, and that time. */
  sig: string
  at: number
  /** The requests for a look that it answers: later ones need another. */
  lookRequests: number
  /** When the latest analysis before this look began: one that began later has these edits in it. */
  analyzedAt?: number
}

/** Where files are watched, a worktree without events is still looked at now and then: the system may lose some. */
const WATCHED_PAUSE_MS = 5 * 60_000
const LONGEST_WATCHED_PAUSE_MS = 30 * 60_000
/** The longest pause where they aren't. */
const PAUSE_MS = 30_000

/**
 * Looks at one worktree; null when nothing can have changed since the last look. Rejects when git can't tell. `onEdited` hears
 * of edits to a change that has been analysed as soon as they are seen: counting its lines takes longer than that.
 */
export async function lookAt(
  needs: LooksNeeds,
  facts: RepoFacts,
  worktree: Worktree,
  onEdited: (session: WorktreeSession, edits: readonly Edit[]) => void,
): Promise<Look | null> {
  const { watch, bases, prs } = needs
  const { repo, main, branches } = facts
  const { path, branch, head = '' } = worktree
  const at = Date.now()
  const review = readReview(path)
  const onMain = branch === main
  if (branch && !onMain && !review) prs.lookUp(repo, path, branch)
  const picked = bases.picked(path, branch)
  const exists = (ref: string) => branches.has(fullRef(ref))
  const choice = chooseBase({ picked, review, pr: branch ? prs.of(repo, branch) : null, onMain, main, exists })

  const session = needs.sessions.get(sessionId(path))
  const { lookRequests = 0 } = session ?? {}
  const isFirstWatched = watch.watch(path)
  // What it is compared with may move, too.
  const targets = choice.targets.map((target) => commitAt({ head, branches }, target))
  const sig = [watch.signature(worktree), ...targets].join('|')
  const isDue = session?.checked?.sig !== sig || !isQuiet(needs, session)
  if (!isDue) {
    const { checked } = session
    // Until now, nobody told of edits.
    if (!isFirstWatched && Math.abs(at - checked!.at) < pauseOf(needs, session)) return null
    if (await isAsBefore(worktree, session)) {
      checked!.at = at
      return null
    }
  }
  const { workKey } = session ?? {}
  watch.takeUp(path)

  let work: WorkFacts
  let analyzedAt: number | undefined
  try {
    const found = await findEdits(facts, worktree, choice, bases)
    analyzedAt = session?.analyzedAt
    const isOnSame = session?.version && session.head === head && session.base === found.base
    if (isOnSame && session.fingerprint && isEditedSince(session.fingerprint, found.edits)) {
      onEdited(session, found.edits)
      // Its analysis gets going before we start git again.
      await nextTurn()
    }
    work = await readWork(facts, worktree, choice, found, session)
  } catch (error) {
    // What we came for is still to be seen.
    if (session) session.checked = undefined
    throw error
  }
  // Some drives don't tell what other machines do with them.
  if (!isDue && work.shown.workKey !== workKey && !watch.isDirty(path)) watch.giveUp(path)
  const name = review?.label ?? branch ?? '(detached)'
  const basePicked = picked !== undefined && exists(picked)
  const identity = { branch: name, onMain, basePicked, review }
  // Who asks for a look wants the work read again, even if it is what it was.
  const fingerprint = `${lookRequests}\n${work.fingerprint}`
  return { ...work, fingerprint, identity, picked, sig, at, lookRequests, analyzedAt }
}

/** Whether no event tells of an edit since the last look at a worktree, and nobody asks for another one. */
export function isQuiet({ watch, wanted }: LooksNeeds, session: WorktreeSession): boolean {
  const { id, path, checked, lookRequests } = session
  return checked?.lookRequests === lookRequests && !watch.isDirty(path) && !wanted.urgent.has(id)
}

/** How long a quiet worktree is left alone: the longer the longer it has been quiet. */
function pauseOf({ watch, wanted }: LooksNeeds, { id, path, touchedAt = 0 }: WorktreeSession): number {
  const pause = Math.abs(Date.now() - touchedAt) / 10
  if (watch.isWatched(path)) return Math.min(LONGEST_WATCHED_PAUSE_MS, Math.max(WATCHED_PAUSE_MS, pause))
  if (!watch.isOn || wanted.onScreen.has(id)) return 0
  return Math.min(PAUSE_MS, pause)
}
