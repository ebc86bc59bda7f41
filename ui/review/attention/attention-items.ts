import type { Comment } from '../../../common/records/comments.ts'
import type { FileNode } from '../../../common/records/map.ts'
import type { Issue } from '../issues/issue.ts'

/**
 * A place that needs the user's attention: an issue, an unread answer, an open comment, a question or a broken file.
 */
export interface AttentionItem {
  /** A path. Questions have `question ID` instead, since they may not be about a file. */
  file: string
  /** 0 for the whole file. */
  line: number
  /** The issue's key. */
  issue?: string
  answer?: true
  /** The question's id. */
  question?: string
}

export type AttentionKind = 'issue' | 'answer' | 'comment'

/** A position in review order: the index of the file, then the line. */
export interface Position {
  file: number
  line: number
}

/** The most urgent items: questions of agents, then unchanged files that the change breaks, the worst first. */
export interface Needs {
  questions: readonly Comment[]
  breaks: readonly FileNode[]
}

export function needItems({ questions, breaks }: Needs): AttentionItem[] {
  return [
    ...questions.map(({ id }) => ({ file: `question ${id}`, line: 0, question: id })),
    ...breaks.map(({ file }) => ({ file, line: 0 })),
  ]
}

/** Returns all issues, unread answers and open comments in review order. */
export function attentionItems(
  order: readonly string[],
  issuesOf: (file: string) => readonly Issue[],
  comments: readonly Comment[],
): AttentionItem[] {
  const waiting = comments.filter((comment) => comment.status === 'open' || comment.unseen)
  return order.flatMap((file) => {
    const issues = issuesOf(file).map(({ key, locations }): AttentionItem => {
      const lines = locations.filter((place) => place.file === file).map((place) => place.line)
      return { file, line: lines.length > 0 ? Math.min(...lines) : 0, issue: key }
    })
    const own = waiting.filter((comment) => comment.target.file === file)
    const talks = own.map(({ target, unseen }): AttentionItem => {
      return { file, line: target.line ?? 0, ...(unseen && { answer: true }) }
    })
    return [...issues, ...talks].sort((a, b) => a.line - b.line || Number(b.answer ?? 0) - Number(a.answer ?? 0))
  })
}

export function kindOf(item: AttentionItem): AttentionKind {
  if (item.issue) return 'issue'
  return item.answer ? 'answer' : 'comment'
}

/** Returns the next item after (1) or before (-1) a position. */
export function nextItem(
  items: readonly AttentionItem[],
  order: readonly string[],
  from: Position,
  step: 1 | -1,
): AttentionItem | undefined {
  const isBeyond = ({ file, line }: AttentionItem) => step * (order.indexOf(file) - from.file || line - from.line) > 0
  return step > 0 ? items.find(isBeyond) : items.findLast(isBeyond)
}
