import type { Analysis } from './analysis.ts'
import type { Atlas } from './atlas.ts'
import type { Comment } from './comments.ts'
import type { ChangeInfo } from './work.ts'

/** The data in a page that was saved to a file and works without the engine: the global `__QUILLMAP__`. */
export type SavedPage = SavedAnalysis | SavedWorkspace

/** A single change. */
export interface SavedAnalysis extends Analysis {
  comments: Comment[]
}

/** All analyzed changes of a repository, without paths of the machine on which it was saved. */
export interface SavedWorkspace {
  workspace: true
  sessions: SavedWork[]
  atlas: Atlas
}

export interface SavedWork extends Omit<ChangeInfo, 'path' | 'repoPath'> {
  analysis: Omit<Analysis, 'repoPath'>
  comments: Comment[]
}
