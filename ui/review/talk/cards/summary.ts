import { assertNever } from '../../../../common/assert-never.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { aroundNow } from '../../model/around.ts'
import { allResolved, summarize, type ThreadState } from '../../model/thread-state.ts'
import { WORKING_ARC } from './turns.ts'

export interface CommentsSummary {
  /** The most urgent state, and the number of comments that have it. */
  state: ThreadState
  n: number
  tip: string
  glyph: Html
}

/** Returns the symbol of a state. `comments` are those that have it. */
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

/** Undefined without comments. */
export function commentsSummary(comments: readonly Comment[]): CommentsSummary | undefined {
  const summary = comments.length > 0 ? summarize(comments, aroundNow()) : undefined
  if (!summary) return undefined
  const { state, own, tip } = summary
  return { state, n: own.length, tip, glyph: threadGlyph(state, own) }
}

/** The mark for a file's comments in the Files tree. Empty if all are resolved. */
export function treeCommentMark(comments: Comment[]): Html {
  const summary = commentsSummary(comments)
  if (!summary || summary.state === 'seen') return html``
  const { state, n, tip, glyph } = summary
  return html`<span class="cmark ${state}" title="${tip}">${glyph}${n}</span>`
}

/** For example "↩2 new". Empty without new answers. */
export function unseenCountText(comments: readonly Comment[]): string {
  const news = comments.filter((comment) => comment.unseen)
  return news.length > 0 ? `${allResolved(news) ? '✓' : '↩'}${news.length} new` : ''
}
