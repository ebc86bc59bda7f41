import type { Comment } from '../../../common/records/comments.ts'
import type { FileNode } from '../../../common/records/map.ts'
import type { Issue } from '../issues/issue.ts'

/** A place that asks for the reviewer: an issue, an answer not yet seen, or else an open comment. */
export interface AttentionItem {
  /** A question of an agent has its own name here, since it may be about no file. */
  file: string
  /** 0 for the file as a whole. */
  line: number
  /** The issue's key. */
  issue?: string
  answer?: true
  /** The id of the question. */
  question?: string
}

export type AttentionKind = 'issue' | 'answer' | 'comment'

/** Where something stands in the change: its file's place in the review order, then its line. */
export interface Position {
  file: number
  line: number
}

/** What can't wait: the agents' questions, then the unchanged files that the change breaks, the worst first. */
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

/** All such places, file by file in review order. */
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

/** The first item beyond a position, forward (1) or backward (-1). */
export function nextItem(
  items: readonly AttentionItem[],
  order: readonly string[],
  from: Position,
  step: 1 | -1,
): AttentionItem | undefined {
  const isBeyond = ({ file, line }: AttentionItem) => step * (order.indexOf(file) - from.file || line - from.line) > 0
  return step > 0 ? items.find(isBeyond) : items.findLast(isBeyond)
}
