import { createHash } from 'node:crypto'
import type { PendingEdits } from '../../../common/records/work.ts'
import type { StatusEntry } from '../../git/changes/status.ts'
import { isOurFile } from '../../git/worktree/own-folder.ts'

/** An uncommitted file. Its times are in milliseconds, or 0 if unknown. */
export interface Edit extends StatusEntry {
  /** The modification time, which programs can set. */
  editedAt: number
  /** When the system last noted a change of its content, permissions or name. */
  changedAt: number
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
 * Returns a text that changes whenever the analysis could. Times reveal repeated edits of a file, paths reveal renamed
 * new files.
 */
export function fingerprintOf(head: string, base: string, edits: readonly Edit[]): string {
  const marks = edits.map((edit) => `${timesOf(edit)} ${edit.code === '??' ? edit.code : ''} ${edit.path}`)
  return [head, base, ...marks].join('\n')
}

export const timesOf = ({ editedAt, changedAt }: Edit): string => `${editedAt} ${changedAt}`

/**
 * Returns the sorted paths of files whose line counts (if known) or times have changed since the last analysis started.
 */
export function filesEditedSince(
  last: { stat?: ReadonlyMap<string, string>; at?: number },
  stat: ReadonlyMap<string, string> | undefined,
  edits: readonly Edit[],
): string[] {
  const [before, now] = last.stat && stat ? [last.stat, stat] : [new Map<string, string>(), new Map<string, string>()]
  const counted = [...before.keys(), ...now.keys()].filter((path) => !isOurFile(path, true))
  const recounted = counted.filter((path) => before.get(path) !== now.get(path))
  const retimed = editsOfWork(edits).filter((edit) => Math.max(edit.editedAt, edit.changedAt) > (last.at ?? 0))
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
