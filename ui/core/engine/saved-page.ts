import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import type { SavedPage, SavedWork } from '../../../common/records/saved-page.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { hashOn, hashWord, START } from '../state/hash.ts'

export interface SavedChange {
  item: WorkItem
  analysis: Analysis
  comments: Comment[]
  /** Distinguishes changes with the same id in different saved pages. */
  hash: string
}

/** Returns the changes of a saved page by id. */
export function readSavedPage(data: SavedPage): Map<string, SavedChange> {
  const works = 'workspace' in data ? data.sessions : [singleWork(data)]
  return new Map(works.map((work) => [work.id, savedChange(work)]))
}

function savedChange(work: SavedWork): SavedChange {
  const { analysis, comments, ...rest } = work
  // An analyzed change has at least version 1.
  const version = rest.version || 1
  const change: WorkItem = { ...NO_ENGINE, ...rest, version }
  const hash = hashWord(hashOn(START, JSON.stringify(work)))
  return { item: change, analysis: { repoPath: '', ...analysis, version }, comments: comments ?? [], hash }
}

/** Defaults for fields that saved pages don't have. */
const NO_ENGINE = { path: '', repoPath: '', openComments: 0, openAsks: 0, newAnswers: 0, newAnswersResolved: false }

/** A page saved with a single change contains only its analysis. */
function singleWork({ comments, ...analysis }: Exclude<SavedPage, { workspace: true }>): SavedWork {
  return {
    id: 'single',
    head: '',
    repo: analysis.repo,
    branch: 'working tree',
    onMain: false,
    agent: null,
    changed: analysis.summary.filesChanged,
    ahead: 0,
    behind: 0,
    target: '',
    basePicked: false,
    pr: null,
    startedAt: 0,
    workKey: '',
    version: 1,
    summary: analysis.summary,
    agents: [],
    analysis,
    comments,
  }
}
