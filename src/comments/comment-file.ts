import { rmSync } from 'node:fs'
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

const lists = createFileMemo<readonly Comment[] | undefined>()

const last = new LastLists<Comment>()

/** By worktree: each file is looked at every second. */
const files = new Map<string, string>()

/** The worktree's comment file, whether it is there or not. */
export function commentFile(worktree: string): string {
  const path = files.get(worktree) ?? join(worktree, '.quillmap', NAME)
  files.set(worktree, path)
  return path
}

/** The worktree's comments, oldest first, as a copy that the caller may alter. */
export function loadComments(worktree: string): Comment[] {
  return structuredClone(readComments(worktree)) as Comment[]
}

/** The same comments shared and frozen, for all who only look. Costs one look at the file while it stays as it is. */
export const readComments = (worktree: string): readonly Comment[] => present(worktree) ?? lostList(worktree) ?? NONE

/** Undefined when there is no list, or none of ours. */
const present = (worktree: string) => attempt(() => lists(commentFile(worktree), () => readList(worktree)))

function readList(worktree: string): readonly Comment[] | undefined {
  // A branch can bring comments of its own along, however many, or a link that leads to other people's.
  if (isFromBranch(worktree, NAME) || !reallyContains(worktree, commentFile(worktree))) return undefined
  const stored: readonly unknown[] = readJson(commentFile(worktree), NONE)
  if (stored === NONE) return undefined
  const comments = stored.filter(isStored).map(current)
  last.remember(worktree, comments)
  return freeze(comments)
}

/** The comments of a worktree whose list is gone; undefined when none are lost. */
export function lostList(worktree: string): readonly Comment[] | undefined {
  const lost = present(worktree) ? undefined : last.lostIn(worktree)
  return lost && freeze(lost)
}

/** Makes a lost list the worktree's own again. */
export function putBack(worktree: string): void {
  ownFolder(worktree)
  withLock(lockOf(worktree), (write) => {
    const comments = lostList(worktree)
    if (comments) saveComments(worktree, comments, write)
  })
}

/**
 * Changes comments while nobody else does. `change` looks at all of them and gives those that are new or different, which
 * take the place of their former selves; they are the result. It may be called twice, and must alter nothing it is given.
 */
export function changeComments(
  worktree: string,
  change: (comments: readonly Comment[]) => readonly Comment[],
): readonly Comment[] {
  const first = readComments(worktree)
  let changed = change(first)
  // Most calls find nothing to do. They need no lock, and bring no deleted worktree's folder back.
  if (!holdsNews(first, changed)) return changed
  rewrite(worktree, (comments) => {
    changed = change(comments)
    return holdsNews(comments, changed) ? merge(comments, changed) : comments
  })
  return changed
}

/** Takes a comment off the list and tells whether it was there. */
export function removeComment(worktree: string, id: string): boolean {
  const isOther = (comment: Comment) => comment.id !== id
  if (readComments(worktree).every(isOther)) return false
  rewrite(worktree, (comments) => comments.filter(isOther))
  return true
}

/** Makes this the worktree's whole list, for agents to read as well. Anyone else's changes since it was read are lost. */
export function saveComments(worktree: string, comments: readonly Comment[], write: LockedWrite = writeWhole): void {
  const copy = join(ownFolder(worktree), 'REVIEW.md')
  const text = toPrompt(comments)
  // It is in git, and may take long to read.
  if (isFromBranch(worktree, NAME)) rmSync(commentFile(worktree), { force: true })
  writeJson(commentFile(worktree), comments, { indent: 2, write })
  hideFromGit(worktree, NAME)
  last.remember(worktree, comments)
  try {
    write(copy, text)
  } catch (error) {
    // The comments are stored: whoever hands them over must not take that for undone.
    console.warn(`[quillmap] Couldn't write ${copy}: ${(error as Error).message}`)
  }
}

/** Makes what `change` gives the worktree's whole list, while nobody else changes it. */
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
 * Whether another program is writing the comments: to change them now would have this one stand still, for seconds if the other
 * was put to sleep.
 */
export const isBeingWritten = (worktree: string): boolean => isLocked(lockOf(worktree))

/** Resolves once the comments can be changed without standing still. */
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

/** A comment as any version may have stored it: once a single note settled it, in place of a conversation. */
type Stored = Omit<Comment, 'target'> & { target?: Comment['target']; note?: string }

function isStored(value: unknown): value is Stored {
  const { id, text } = Object(value) as Partial<Stored>
  return typeof id === 'string' && typeof text === 'string'
}

/**
 * The comment in today's form. Agents edit the file by hand at times, and a branch may bring one along: what is only half there
 * is left out, for it would break the other comments too, but never what the reviewer wrote.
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
      // Another version of Quillo may have written it, and know more kinds.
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
