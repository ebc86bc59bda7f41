import type { Comment } from '../../common/records/comments.ts'

/** The worktree's comments, oldest first. */
export const load = (_worktree: string): Comment[] => []
