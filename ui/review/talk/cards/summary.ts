import { assertNever } from '../../../../common/assert-never.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { aroundNow } from '../../model/around.ts'
import { allResolved, summarize, type ThreadState } from '../../model/thread-state.ts'
import { WORKING_ARC } from './turns.ts'

/** The comments of one place, taken together. */
export interface CommentsSummary {
  /** The most pressing state among them, and how many have it. */
  state: ThreadState
  n: number
  tip: string
  glyph: Html
}

/** The sign of a state that these comments have. */
export function threadGlyph(state: ThreadState, comments: readonly Comment[] = []): Html {
  switch (state) {
    case 'new':
      return comments.length > 0 && allResolved(comments) ? html`✓` : html`↩`
    case 'replied':
      return html`↩`
    case 'working':
      return WORKING_ARC
    case 'received':
      return html`↗`
    case 'waiting':
      return html`○`
    case 'seen':
      return html`✓`
    default:
      return assertNever(state)
  }
}

/** The comments of one place, taken together. */
export function commentsSummary(comments: readonly Comment[]): CommentsSummary | undefined {
  const summary = comments.length > 0 ? summarize(comments, aroundNow()) : undefined
  if (!summary) return undefined
  const { state, own, tip } = summary
  return { state, n: own.length, tip, glyph: threadGlyph(state, own) }
}

/** The mark of a file's comments in the Files tree; nothing when all of them are settled. */
export function treeCommentMark(comments: Comment[]): Html {
  const summary = commentsSummary(comments)
  if (!summary || summary.state === 'seen') return html``
  const { state, n, tip, glyph } = summary
  return html`<span class="cmark ${state}" title="${tip}">${glyph}${n}</span>`
}

/** "↩2 new"; empty without new answers. */
export function unseenCountText(comments: readonly Comment[]): string {
  const news = comments.filter((comment) => comment.unseen)
  return news.length > 0 ? `${allResolved(news) ? '✓' : '↩'}${news.length} new` : ''
}
