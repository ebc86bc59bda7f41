import { createHash } from 'node:crypto'
import type { PendingEdits } from '../../../common/records/work.ts'
import type { StatusEntry } from '../../git/changes/status.ts'
import { isOurFile } from '../../git/worktree/own-folder.ts'

/** An uncommitted file. `editedAt` is its modification time in milliseconds, or 0 if unknown. */
export interface Edit extends StatusEntry {
  editedAt: number
}

/** Filters out Quillo's own files in the worktree, which change with every comment. */
export const editsOfWork = (edits: readonly Edit[]): Edit[] =>
  edits.filter(({ code, path }) => !isOurFile(path, code !== '??'))

/** Returns a key that changes with every commit and edit. Keys are stored, so the hashed text must keep its format. */
export function workKeyOf(head: string, edits: readonly Edit[]): string {
  const work = editsOfWork(edits)
  const lines = work.map(({ code, path, oldPath }) => `${code} ${oldPath === undefined ? '' : `${oldPath} -> `}${path}`)
  const text = `${head}|${lines.join('\n')}|${work.map((edit) => edit.editedAt).join()}`
  return createHash('sha1').update(text).digest('hex').slice(0, 12)
}

/**
 * Returns a text that changes whenever the analysis could. Modification times reveal repeated edits of a file, paths reveal
 * renamed new files.
 */
export function fingerprintOf(head: string, base: string, stat: ReadonlyMap<string, string>, edits: readonly Edit[]) {
  return [head, base, ...stat.values(), ...marksOf(edits)].join('\n')
}

const marksOf = (edits: readonly Edit[]) => edits.map(({ path, editedAt }) => `${editedAt} ${path}`)

/** Whether the edits alone show that a fingerprint is outdated. Cheaper than `fingerprintOf`, which needs line counts. */
export const isEditedSince = (fingerprint: string, edits: readonly Edit[]): boolean =>
  edits.length > 0 && !fingerprint.endsWith(['', ...marksOf(edits)].join('\n'))

/**
 * Returns the sorted paths of files whose line counts or modification times have changed since the last analysis started.
 */
export function filesEditedSince(
  last: { stat?: ReadonlyMap<string, string>; at?: number },
  stat: ReadonlyMap<string, string>,
  edits: readonly Edit[],
): string[] {
  const before = last.stat ?? new Map<string, string>()
  const counted = [...before.keys(), ...stat.keys()].filter((path) => !isOurFile(path, true))
  const recounted = counted.filter((path) => before.get(path) !== stat.get(path))
  const retimed = editsOfWork(edits).filter((edit) => edit.editedAt > (last.at ?? 0))
  return [...new Set([...recounted, ...retimed.map(({ path }) => path)])].sort()
}

/** Updates the list of pending files and keeps the time at which the first one started to wait. */
export function pendingEdits(before: PendingEdits | undefined, files: string[], now: number): PendingEdits {
  return {
    state: before?.state ?? 'queued',
    since: before?.since ?? now,
    ...(before?.startedAt !== undefined && { startedAt: before.startedAt }),
    files,
  }
}
