import { join } from 'node:path'
import type { Comment } from '../../common/records/comments.ts'

/** Where a worktree keeps its comments. */
export const file = (worktree: string): string => join(worktree, '.quillmap', 'comments.json')

/** The worktree's comments, oldest first. */
export const load = (_worktree: string): Comment[] => []
