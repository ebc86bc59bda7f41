import { createHash } from 'node:crypto'
import type { ReviewInfo } from '../../../common/records/reviews.ts'
import type { PendingEdits, PrInfo } from '../../../common/records/work.ts'
import type { StatusEntry } from '../../git/changes/status.ts'
import { isKeptByUs } from '../../git/worktree/own-folder.ts'
import { plainName } from '../bases/base-finder.ts'

/** An uncommitted file with its modification time in milliseconds, 0 when that can't be read. */
export interface Edit extends StatusEntry {
  editedAt: number
}

/** What a worktree is compared with, before git is asked where the two parted. */
export interface BaseChoice {
  /** Branches it may have left, the first of equals counts; none on the main branch, where only edits are work. */
  targets: readonly string[]
  /** Whether an unmerged branch that it sits on may be nearer. */
  refine: boolean
  /** The branch that a person or a pull request named. */
  named?: string
  /** Whether the work is shown as built on the branch named. */
  isParent?: boolean
}

export interface BaseSources {
  /** The person's own choice, which counts before everything else. */
  picked?: string
  review?: ReviewInfo
  pr: PrInfo | null
  onMain: boolean
  main: string
  /** Whether there is such a branch here. */
  exists(ref: string): boolean
}

/**
 * Chooses what a worktree is compared with, by whom we trust most. A branch that was deleted, or never fetched, counts for
 * nothing: compared with it, committed work would drop out of the list.
 */
export function chooseBase({ picked, review, pr, onMain, main, exists }: BaseSources): BaseChoice {
  if (picked && exists(picked)) return { targets: [picked], refine: false, named: picked, isParent: true }
  if (onMain) return { targets: [], refine: false }
  if (review?.baseRef && exists(`origin/${review.baseRef}`)) {
    const named = `origin/${review.baseRef}`
    return { targets: [named], refine: false, named }
  }
  if (pr?.state === 'OPEN' && pr.base && pr.base !== main && exists(`origin/${pr.base}`)) {
    const named = `origin/${pr.base}`
    return { targets: [named], refine: false, named, isParent: true }
  }
  return { targets: [main, `origin/${main}`], refine: true }
}

/** The branches shown for a choice; `parent` is the unmerged branch that the work was found to sit on. */
export function shownBranches({ named, isParent }: BaseChoice, main: string, parent?: string) {
  const name = named && plainName(named)
  return {
    stackedOn: parent ?? (isParent && name !== main ? name : undefined),
    target: parent ?? name ?? main,
  }
}

/** The edits to the work itself: what we keep in a worktree changes with every comment. */
export const editsOfWork = (edits: readonly Edit[]): Edit[] => edits.filter(({ path }) => !isKeptByUs(path))

/**
 * Differs after every commit and edit of the work itself. Keys are stored and compared with those of later runs, so the
 * text must stay as it is.
 */
export function workKeyOf(head: string, edits: readonly Edit[]): string {
  const work = editsOfWork(edits)
  const lines = work.map(({ code, path, oldPath }) => `${code} ${oldPath === undefined ? '' : `${oldPath} -> `}${path}`)
  const text = `${head}|${lines.join('\n')}|${work.map((edit) => edit.editedAt).join()}`
  return createHash('sha1').update(text).digest('hex').slice(0, 12)
}

/**
 * Moves whenever an analysis would find something else. The times tell of edits to files that were edited before, the paths
 * of new files that were renamed.
 */
export function fingerprintOf(head: string, base: string, stat: ReadonlyMap<string, string>, edits: readonly Edit[]) {
  return [head, base, ...stat.values(), ...marksOf(edits)].join('\n')
}

const marksOf = (edits: readonly Edit[]) => edits.map(({ path, editedAt }) => `${editedAt} ${path}`)

/** Whether the edits alone tell that a fingerprint of the same commits has moved, before any line is counted. */
export const isEditedSince = (fingerprint: string, edits: readonly Edit[]): boolean =>
  edits.length > 0 && !fingerprint.endsWith(['', ...marksOf(edits)].join('\n'))

/** The files that the next analysis will bring in, sorted: those whose counts or times moved since the last one began. */
export function editedSince(
  last: { stat?: ReadonlyMap<string, string>; at?: number },
  stat: ReadonlyMap<string, string>,
  edits: readonly Edit[],
): string[] {
  const before = last.stat ?? new Map<string, string>()
  const recounted = [...before.keys(), ...stat.keys()].filter((path) => before.get(path) !== stat.get(path))
  const retimed = edits.filter((edit) => edit.editedAt > (last.at ?? 0)).map((edit) => edit.path)
  return [...new Set([...recounted, ...retimed])].filter((path) => !isKeptByUs(path)).sort()
}

/** Edits that already wait keep the time since when they do. */
export function pendingEdits(before: PendingEdits | undefined, files: string[], now: number): PendingEdits {
  return {
    state: before?.state ?? 'queued',
    since: before?.since ?? now,
    ...(before?.startedAt !== undefined && { startedAt: before.startedAt }),
    files,
  }
}
