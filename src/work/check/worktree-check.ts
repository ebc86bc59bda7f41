import { setTimeout as wait } from 'node:timers/promises'
import { changeIdOf } from '../../base/change-id.ts'
import { indexState } from '../../git/files/index-listing.ts'
import { fullRef } from '../../git/history/refs.ts'
import type { Worktree } from '../../git/worktree/worktrees.ts'
import { chooseBase } from '../bases/base-choice.ts'
import { commitAt } from '../bases/base-finder.ts'
import type { Bases } from '../bases/bases.ts'
import type { PullRequests } from '../bases/pull-requests.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'
import type { Priorities } from '../queue/queue-rules.ts'
import { readReview } from '../review/review.ts'
import type { WorktreeWatch } from '../watch/worktree-watch.ts'
import { type Edit, fingerprintOf } from './edits.ts'
import { findEdits, isUnchanged, type RepoFacts, readWork, type WorkFacts } from './work-facts.ts'

export interface WorktreeCheckNeeds {
  changes: ReadonlyMap<string, WorktreeSession>
  wanted: Readonly<Priorities>
  watch: WorktreeWatch
  bases: Bases
  prs: PullRequests
}

/** The result of checking a worktree, with the state it was based on. */
export interface WorktreeCheck extends WorkFacts {
  /** Changes whenever the analysis could. */
  fingerprint: string
  identity: Pick<WorktreeSession, 'branch' | 'onMain' | 'basePicked' | 'review'>
  /** The base that the user has picked. */
  picked?: string
  /** The watcher's signature of the worktree, and the time, when the check started. */
  sig: string
  at: number
  /** The number of requested checks when this one started. If it has grown since, another check is needed. */
  checkRequests: number
  /** Start time of the latest analysis when the edits were read. A later analysis already contains them. */
  analyzedAt?: number
}

/** How often to check a watched worktree without events, since the system may drop some. */
const WATCHED_PAUSE_MS = 5 * 60_000
const LONGEST_WATCHED_PAUSE_MS = 30 * 60_000
/** The same for worktrees that can't be watched. */
const PAUSE_MS = 30_000
/** Enough for most analyses after an edit. */
const HEAD_START_MS = 200

/**
 * Checks a worktree. Returns null if nothing can have changed since the last check, and rejects if git fails. `onEdited` is
 * called as soon as edits of an analyzed change are found, before the slow counting of lines.
 */
export async function checkWorktree(
  needs: WorktreeCheckNeeds,
  facts: RepoFacts,
  worktree: Worktree,
  onEdited: (change: WorktreeSession, edits: readonly Edit[]) => void,
): Promise<WorktreeCheck | null> {
  const { watch, bases, prs } = needs
  const { repo, main, branches, renames } = facts
  const { path, branch, head = '' } = worktree
  const at = Date.now()
  const review = readReview(path)
  const onMain = branch === main
  if (branch && !onMain && !review) prs.lookUp(repo, path, branch)
  await bases.followRenames(path, branches, renames)
  const picked = bases.picked(path, branch)
  const exists = (ref: string) => branches.has(fullRef(ref))
  const choice = chooseBase({ picked, review, pr: branch ? prs.of(repo, branch) : null, onMain, main, exists })

  const change = needs.changes.get(changeIdOf(path))
  const { checkRequests = 0 } = change ?? {}
  const wasWatched = watch.isWatched(path)
  const isReadFirst = !change && watch.needsIgnored
  if (!isReadFirst) watch.watch(path)
  // If the watch isn't ready yet, an event follows as soon as it is.
  const isFirstWatched = !wasWatched && watch.isWatched(path)
  // Include the targets: when they move, the base may change.
  const targets = choice.targets.map((target) => commitAt({ head, branches }, target))
  const sig = [watch.signature(worktree), ...targets].join('|')
  const isDue = change?.checked?.sig !== sig || !isQuiet(needs, change)
  if (!isDue) {
    const { checked } = change
    // A newly watched worktree may have been edited without an event.
    if (!isFirstWatched && Math.abs(at - checked!.at) < pauseOf(needs, change)) return null
    if (await isUnchanged(worktree, change)) {
      checked!.at = at
      return null
    }
  }
  const { workKey, fingerprint: known } = change ?? {}
  const isOnScreen = change !== undefined && needs.wanted.onScreen.has(change.id)
  // While the commit and the index stay the same, only the status of these files can have changed.
  const saved = isOnScreen && change.checked?.sig === sig ? watch.changedPaths(path) : undefined

  let work: WorkFacts
  let fingerprint = ''
  let analyzedAt: number | undefined
  try {
    const read = async (changedPaths?: readonly string[]) => {
      const [readAt, index] = [Date.now(), indexState(path)]
      const last = index && change?.status?.index === index ? change.status : undefined
      const earlier = last && changedPaths && { entries: last.entries, changedPaths }
      watch.markClean(path)
      const found = await findEdits(facts, worktree, choice, bases, { withIgnored: isReadFirst, earlier })
      if (change) change.status = { entries: found.edits, index, readAt }
      return found
    }
    const findNewEdits = async (changedPaths?: readonly string[]) => {
      let found = await read(changedPaths)
      // Files are often saved together, and git may have missed the last ones.
      if (watch.isDirty(path)) found = await read()
      // A requested check always leads to a new analysis, even without edits.
      const now = `${checkRequests}\n${fingerprintOf(head, found.base, found.edits)}`
      if (now === fingerprint) return found
      fingerprint = now
      analyzedAt = change?.analyzedAt
      const isOnSame = change?.version && change.head === head && change.base === found.base
      if (isOnSame && known && known !== fingerprint && found.edits.length > 0) {
        // If these edits are undone before the check ends, the change must be analyzed again.
        change.fingerprint = undefined
        onEdited(change, found.edits)
        // Let the analysis start before the next git commands, or even end if the user is waiting for it.
        await wait(isOnScreen ? HEAD_START_MS : 0)
      }
      return found
    }
    // Reading the status of the saved files is faster, so start the analysis with it, and read the others later.
    if (saved) await findNewEdits(saved)
    const found = await findNewEdits()
    if (found.ignored) watch.noteIgnored(path, found.ignored)
    work = await readWork(facts, worktree, choice, found, change)
  } catch (error) {
    // The check failed, so the next one must not be skipped.
    if (change) change.checked = undefined
    throw error
  }
  // An edit without an event: this drive doesn't report changes made by other machines, so stop relying on events.
  const isMissed = !isDue && wasWatched && work.shown.workKey !== workKey && !watch.isDirty(path)
  if (isMissed) watch.giveUp(path)
  const name = review?.label ?? branch ?? '(detached)'
  const basePicked = picked !== undefined && exists(picked)
  const identity = { branch: name, onMain, basePicked, review }
  return { ...work, fingerprint, identity, picked, sig, at, checkRequests, analyzedAt }
}

/** Whether there were no file events and no requests since the last check. */
export function isQuiet({ watch, wanted }: WorktreeCheckNeeds, change: WorktreeSession): boolean {
  const { id, path, checked, checkRequests } = change
  return checked?.checkRequests === checkRequests && !watch.isDirty(path) && !wanted.urgent.has(id)
}

/** How long to skip a quiet worktree. Grows with the time since its last edit. */
function pauseOf({ watch, wanted }: WorktreeCheckNeeds, { id, path, touchedAt = 0 }: WorktreeSession): number {
  const pause = Math.abs(Date.now() - touchedAt) / 10
  if (watch.isWatched(path)) return Math.min(LONGEST_WATCHED_PAUSE_MS, Math.max(WATCHED_PAUSE_MS, pause))
  if (!watch.isOn || wanted.onScreen.has(id)) return 0
  return Math.min(PAUSE_MS, pause)
}
