import { addTo } from '../../../../common/group-by.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import type { Issue } from '../../../review/issues/issue.ts'
import { foldersAbove } from './tree-model.ts'

/** What is said about the files of a change, and so about the folders that they lie in. */
export interface FileFacts {
  /** The first issue of each file, without those that are only new. */
  issues: ReadonlyMap<string, Issue['sev']>
  comments: ReadonlyMap<string, Comment[]>
  /** Folders in which a rule is broken, and those with an answer that nobody has read. */
  broken: ReadonlySet<string>
  unread: ReadonlySet<string>
  /** Files to look at first: with an issue, an open comment or a new answer. */
  pressing: ReadonlySet<string>
}

export function fileFacts(issues: readonly Issue[], comments: readonly Comment[]): FileFacts {
  const firstIssues = new Map<string, Issue['sev']>()
  const broken = new Set<string>()
  for (const { sev, locations } of issues) {
    if (sev === 'info') continue
    for (const { file } of locations) {
      if (!firstIssues.has(file)) firstIssues.set(file, sev)
      if (sev === 'bad') broken.add(file)
    }
  }
  const byFile = new Map<string, Comment[]>()
  for (const comment of comments) if (comment.target.file) addTo(byFile, comment.target.file, comment)
  const filesWith = (test: (comment: Comment) => boolean) =>
    [...byFile].filter(([, about]) => about.some(test)).map(([file]) => file)
  return {
    issues: firstIssues,
    comments: byFile,
    broken: foldersAbove(broken),
    unread: foldersAbove(filesWith((comment) => comment.unseen === true)),
    pressing: new Set([
      ...firstIssues.keys(),
      ...filesWith(({ status, unseen }) => status === 'open' || unseen === true),
    ]),
  }
}
