import { createHash } from 'node:crypto'
import type { PendingEdits } from '../../../common/records/work.ts'
import type { StatusEntry } from '../../git/changes/status.ts'
import { isKeptByUs } from '../../git/worktree/own-folder.ts'

/** An uncommitted file with its modification time in milliseconds, 0 when that can't be read. */
export interface Edit extends StatusEntry {
  editedAt: number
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
export function filesEditedSince(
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
