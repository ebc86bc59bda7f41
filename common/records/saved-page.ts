import type { Analysis } from './analysis.ts'
import type { Atlas } from './atlas.ts'
import type { Comment } from './comments.ts'
import type { ChangeInfo } from './work.ts'

/** What a page saved to a file carries in place of an engine, as `__QUILLMAP__` in its global scope. */
export type SavedPage = SavedAnalysis | SavedWorkspace

/** A single change. */
export interface SavedAnalysis extends Analysis {
  comments: Comment[]
}

/** Every analysed change of a repository, without the folders of the machine it was saved on. */
export interface SavedWorkspace {
  workspace: true
  sessions: SavedWork[]
  atlas: Atlas
}

export interface SavedWork extends Omit<ChangeInfo, 'path' | 'repoPath'> {
  analysis: Omit<Analysis, 'repoPath'>
  comments: Comment[]
}
