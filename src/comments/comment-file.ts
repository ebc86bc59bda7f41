import { rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { attempt } from '../../common/attempt.ts'
import type { Comment, CommentSource, CommentTurn } from '../../common/records/comments.ts'
import { createFileMemo } from '../base/files/file-memo.ts'
import { reallyContains } from '../base/files/paths.ts'
import { writeWhole } from '../base/files/whole-file.ts'
import { isLocked, type LockedWrite, whenUnlocked, withLock } from '../base/state/file-lock.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'
import { hideFromGit, isFromBranch } from '../git/worktree/own-files.ts'
import { ownFolder } from '../git/worktree/own-folder.ts'
import { toPrompt } from './agent-texts.ts'
import { LastLists } from './last-lists.ts'

const NAME = 'comments.json'
const NONE: readonly Comment[] = Object.freeze([])

const lists = createFileMemo<readonly Comment[] | 'damaged' | undefined>()

const last = new LastLists<Comment>(NAME)

/** Paths by worktree. Cached, because they are needed every second. */
const files = new Map<string, string>()

/** Returns the path of the comment file, whether or not it exists. */
export function commentFile(worktree: string): string {
  const path = files.get(worktree) ?? join(worktree, '.quillmap', NAME)
  files.set(worktree, path)
  return path
}

/** Returns a copy of the comments, oldest first, that the caller may modify. */
export function loadComments(worktree: string): Comment[] {
  return structuredClone(readComments(worktree)) as Comment[]
}

/** Returns the shared list of comments, oldest first. It is frozen, and read again only when the file changes. */
export const readComments = (worktree: string): readonly Comment[] => present(worktree) ?? lostList(worktree) ?? NONE

const content = (worktree: string) => attempt(() => lists(commentFile(worktree), () => readList(worktree)))

function present(worktree: string): readonly Comment[] | undefined {
  const list = content(worktree)
  return list === 'damaged' ? undefined : list
}

/** Returns undefined if there is no list, or if it came with the branch. */
function readList(worktree: string): readonly Comment[] | 'damaged' | undefined {
  // A branch may contain a comment file, or a symlink to a folder outside of the worktree.
  if (isFromBranch(worktree, NAME) || !reallyContains(worktree, commentFile(worktree))) return undefined
  const stored: readonly unknown[] = readJson(commentFile(worktree), NONE)
  const comments = stored.filter(isStored).map(current)
  if (stored === NONE || (stored.length > 0 && comments.length === 0)) {
    if (statSync(commentFile(worktree)).size === 0) return undefined
    if (!last.lostIn(worktree)) warnOfLoss(commentFile(worktree))
    return 'damaged'
  }
  return last.accept(worktree, comments) ? freeze(comments) : undefined
}

function warnOfLoss(file: string): void {
  console.warn(`[quillmap] ${file} is damaged, and there is no copy of it. Its comments are lost unless you repair it.`)
}

/** Returns the path of the comment file if it is damaged and there is no copy of its comments. */
export const damagedFile = (worktree: string): string | undefined =>
  content(worktree) === 'damaged' && !last.lostIn(worktree) ? commentFile(worktree) : undefined

/** Returns the last known comments if their file is gone, otherwise undefined. */
export function lostList(worktree: string): readonly Comment[] | undefined {
  const lost = present(worktree) ? undefined : last.lostIn(worktree)
  return lost && freeze(lost)
}

/** Writes lost comments to the worktree again. */
export function putBack(worktree: string): void {
  ownFolder(worktree)
  withLock(lockOf(worktree), (write) => {
    const comments = lostList(worktree)
    if (comments) saveComments(worktree, comments, write)
  })
}

/**
 * Updates comments under a lock. `change` gets all of them and returns only those that are new or different, which are
 * also the result. It may be called twice, and must not modify its argument.
 */
export function changeComments(
  worktree: string,
  change: (comments: readonly Comment[]) => readonly Comment[],
): readonly Comment[] {
  const first = readComments(worktree)
  let changed = change(first)
  // Most calls change nothing. They need no lock, and mustn't recreate the folder of a deleted worktree.
  if (!holdsNews(first, changed)) return changed
  rewrite(worktree, (comments) => {
    changed = change(comments)
    return holdsNews(comments, changed) ? merge(comments, changed) : comments
  })
  return changed
}

/** Returns false if the comment doesn't exist. */
export function removeComment(worktree: string, id: string): boolean {
  const isOther = (comment: Comment) => comment.id !== id
  if (readComments(worktree).every(isOther)) return false
  rewrite(worktree, (comments) => comments.filter(isOther))
  return true
}

/**
 * Replaces the whole list, and updates `REVIEW.md` for agents. Changes that others have made since the list was read
 * are lost.
 */
export function saveComments(worktree: string, comments: readonly Comment[], write: LockedWrite = writeWhole): void {
  const copy = join(ownFolder(worktree), 'REVIEW.md')
  const text = toPrompt(comments)
  // Delete the branch's file first, or `writeJson` would read it, however large it is. Git still has it.
  if (isFromBranch(worktree, NAME)) rmSync(commentFile(worktree), { force: true })
  writeJson(commentFile(worktree), comments, { indent: 2, write })
  hideFromGit(worktree, NAME)
  last.remember(worktree, comments)
  try {
    write(copy, text)
  } catch (error) {
    // Don't throw: the comments are stored, but the caller would assume that they aren't.
    console.warn(`[quillmap] Couldn't write ${copy}: ${(error as Error).message}`)
  }
}

/** Replaces the whole list with the result of `change`, under a lock. */
export function rewrite(worktree: string, change: (comments: readonly Comment[]) => readonly Comment[]): void {
  ownFolder(worktree)
  withLock(lockOf(worktree), (write) => {
    const before = readComments(worktree)
    const after = change(before)
    if (after !== before) saveComments(worktree, after, write)
  })
}

const lockOf = (worktree: string) => `${commentFile(worktree)}.lock`

/**
 * Whether another process is writing the comments. Changing them now would block this process, for seconds if the other
 * one is suspended.
 */
export const isBeingWritten = (worktree: string): boolean => isLocked(lockOf(worktree))

/** Resolves when the comments can be changed without blocking. */
export const whenWritten = (worktree: string): Promise<void> => whenUnlocked(lockOf(worktree))

function holdsNews(comments: readonly Comment[], changed: readonly Comment[]): boolean {
  return changed.some((comment) => !comments.includes(comment))
}

function merge(comments: readonly Comment[], changed: readonly Comment[]): Comment[] {
  const merged = [...comments]
  for (const comment of changed) {
    const at = merged.findIndex(({ id }) => id === comment.id)
    merged.splice(at < 0 ? merged.length : at, 1, comment)
  }
  return merged
}

/** A comment as stored by any version. Early ones had a single `note` instead of replies. */
type Stored = Omit<Comment, 'target'> & { target?: Comment['target']; note?: string }

export function isStored(value: unknown): value is Stored {
  const { id, text } = Object(value) as Partial<Stored>
  return typeof id === 'string' && typeof text === 'string'
}

/**
 * Converts a comment to the current format. Agents sometimes edit the file by hand. Incomplete parts would break the
 * other comments, so they are dropped, but never the user's text.
 */
function current({ note, ...stored }: Stored): Comment {
  const turns = Array.isArray(stored.turns) ? stored.turns.filter(isTurn) : undefined
  const source = stored.source && isWhole(stored.source) ? stored.source : undefined
  const comment = { ...stored, target: stored.target ?? {}, turns, source }
  if (!note || turns?.length) return comment
  const at = comment.resolvedAt ?? comment.createdAt
  return { ...comment, turns: [{ by: 'agent', name: comment.delivered?.name, text: note, at, kind: 'resolve' }] }
}

function isTurn(value: unknown): boolean {
  const { text, at } = Object(value) as Partial<CommentTurn>
  return typeof text === 'string' && typeof at === 'string'
}

function isWhole(source: CommentSource): boolean {
  switch (source.kind) {
    case 'page':
      return !!source.page?.viewport
    case 'ask':
      return Array.isArray(source.questions)
    case 'explain':
      return Array.isArray(source.checks)
    case 'message':
    case 'risk':
    case 'share':
      return true
    default:
      // Another version of Quillo may have stored a kind that this one doesn't know.
      source satisfies never
      return true
  }
}

function freeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value)
    for (const part of Object.values(value)) freeze(part)
  }
  return value
}
