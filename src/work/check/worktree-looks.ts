import { sessionId } from '../../base/session-id.ts'
import { fullRef } from '../../git/refs.ts'
import type { Worktree } from '../../git/worktrees.ts'
import type { Bases } from '../bases/bases.ts'
import type { PullRequests } from '../bases/pull-requests.ts'
import { readReview } from '../review/review.ts'
import type { WorktreeSession } from '../session/worktree-session.ts'
import { type RepoFacts, readWork, type WorkFacts } from './work-facts.ts'
import { chooseBase } from './work-signals.ts'
import type { WorktreeWatch } from './worktree-watch.ts'

export interface LooksNeeds {
  sessions: ReadonlyMap<string, WorktreeSession>
  /** Ids of work that somebody waits for. */
  urgent: ReadonlySet<string>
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
}

/** Where files are watched, a worktree without events is still looked at this often. */
const RECHECK_MS = 30_000

/** Looks at one worktree; null when nothing can have changed since the last look. */
export async function lookAt(needs: LooksNeeds, facts: RepoFacts, worktree: Worktree): Promise<Look | null> {
  const { watch, bases, prs } = needs
  const { repo, main } = facts
  const { path, branch } = worktree
  const at = Date.now()
  const review = readReview(path)
  const onMain = branch === main
  if (branch && !onMain && !review) prs.lookUp(repo, path, branch)

  watch.watch(path)
  const sig = watch.signature(worktree)
  const session = needs.sessions.get(sessionId(path))
  if (session && isUnchanged(needs, session, sig)) return null
  watch.takeUp(path)
  // A reset that comes while we read puts the null back, and so isn't lost.
  if (session?.fingerprint === null) session.fingerprint = undefined

  const picked = bases.picked(path)
  const exists = (ref: string) => facts.branches.has(fullRef(ref))
  const choice = chooseBase({ picked, review, pr: branch ? prs.of(repo, branch) : null, onMain, main, exists })
  const work = await readWork(facts, worktree, choice, bases, session)
  const name = review?.label ?? branch ?? '(detached)'
  const basePicked = picked !== undefined && exists(picked)
  return { ...work, identity: { branch: name, onMain, basePicked, review }, picked, sig, at }
}

function isUnchanged({ watch, urgent }: LooksNeeds, session: WorktreeSession, sig: string): boolean {
  const { id, path, checked, fingerprint } = session
  return (
    checked !== undefined &&
    watch.isWatched(path) &&
    !watch.isDirty(path) &&
    !urgent.has(id) &&
    checked.sig === sig &&
    checked.fingerprint === fingerprint &&
    Date.now() - checked.at < RECHECK_MS
  )
}
