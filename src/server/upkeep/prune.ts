import { rmSync, statSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { attempt } from '../../../common/attempt.ts'
import { namesIn } from '../../base/files/folders.ts'
import { home } from '../../base/state/home.ts'
import { commentFile } from '../../comments/comment-file.ts'
import { loadNotes } from '../../comments/page-notes.ts'
import { allComments } from '../../comments/past-comments.ts'
import { stateOf } from '../../comments/worktree-snapshots.ts'
import { loadAdded, saveAdded } from '../../work/change/added-work.ts'
import { loadSnapshots } from '../../work/change/work-state.ts'
import { KEPT } from '../../work/queue/kept-analyses.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const AT_ONCE = 100
/** Folders whose files are named after a change id. */
const PER_CHANGE = ['changes', KEPT]

/** Removes files from the state folder that haven't been needed for a long time. */
export async function prune(tracker: WorkTracker): Promise<void> {
  for (const folder of namesIn(home('stories'))) await removeOld(home('stories', folder), 30)
  for (const folder of [home(), ...[...tracker.changes.values()].map(({ path }) => dirname(commentFile(path)))]) {
    // Temporary files of processes that were killed while writing.
    await removeOld(folder, 1, (name) => name.endsWith('.tmp'))
  }

  // Which files are in use is only known once every worktree has been checked.
  await tracker.whenChecked()
  if (!tracker.isSorted) return
  tracker.forgetGone()
  const used = usedSnapshots(tracker)
  await removeOld(home('snapshots'), 7, (name) => !used.has(name))
  // Renew the files in use. Others may belong to a project that isn't watched today, so they are only removed by age.
  for (const file of [...changeFiles(tracker), ...shownFiles(tracker)]) {
    attempt(() => utimesSync(file, new Date(), new Date()))
  }
  for (const folder of [...PER_CHANGE, 'assets']) await removeOld(home(folder), 30)
  const gone = [...loadAdded()].filter((id) => !tracker.get(id))
  if (gone.length > 0) saveAdded(gone, false)
}

/** Returns the files with the comments, names and analyses of all watched worktrees. */
function changeFiles(tracker: WorkTracker): string[] {
  const files = PER_CHANGE.flatMap((folder) => namesIn(home(folder)).map((name) => home(folder, name)))
  return files.filter((file) => tracker.get(basename(file).split('.')[0]!))
}

/** Returns the snapshots of viewed files, and those that agents' answers are compared with. */
function usedSnapshots(tracker: WorkTracker): Set<string> {
  const comments = [...tracker.changes.values()].flatMap(allComments)
  const spans = comments.flatMap(({ turns = [] }) => turns.flatMap(({ span }) => (span ? [span.from, span.to] : [])))
  const baselines = new Set(comments.map(({ baseline }) => baseline))
  const kept = [...baselines].filter((baseline) => typeof baseline === 'string')
  const states = [...Object.values(loadSnapshots()), ...Array.from(baselines, (each) => stateOf(each) ?? {}), ...spans]
  return new Set([...kept, ...states.flatMap((state) => Object.values(state))])
}

/** Returns the images and recordings in comments and in unsent notes. */
function shownFiles(tracker: WorkTracker): string[] {
  const images = [...tracker.changes.values()].flatMap(({ id, path }) => [
    ...allComments({ id, path }).flatMap(({ images = [], turns = [] }) => [
      ...images,
      ...turns.flatMap((turn) => turn.images ?? []),
    ]),
    ...loadNotes(path).flatMap(({ image }) => image ?? []),
  ])
  return images.map(({ hash, ext }) => home('assets', basename(`${hash}.${ext}`)))
}

/**
 * Removes unused files that are older than `days`. Pauses regularly, since a folder may contain a hundred thousand
 * files.
 */
async function removeOld(
  folder: string,
  days: number,
  isUnused: (name: string) => boolean = () => true,
): Promise<void> {
  const before = Date.now() - days * DAY_MS
  for (const [at, name] of namesIn(folder).entries()) {
    if (at % AT_ONCE === AT_ONCE - 1) await turn()
    const file = join(folder, name)
    // Errors are ignored, since the next run tries again.
    if (isUnused(name)) attempt(() => statSync(file).mtimeMs < before && rmSync(file))
  }
}
