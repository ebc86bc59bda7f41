import { addTo } from '../../../../common/group-by.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import type { Issue } from '../../../review/issues/issue.ts'
import { foldersAbove } from './tree-model.ts'

/** Issues and comments by file, and the folders that contain them. */
export interface FileFacts {
  /** The severity of each file's first issue by path, without "info". */
  issues: ReadonlyMap<string, Issue['sev']>
  comments: ReadonlyMap<string, Comment[]>
  /** Folders with a file that violates a rule, and those with an unread answer. */
  broken: ReadonlySet<string>
  unread: ReadonlySet<string>
  /** Files with an issue, an open comment or an unread answer. */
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
