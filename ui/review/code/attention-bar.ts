import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { severityDot } from '../../kit/pieces/icons.ts'
import { plural } from '../../kit/pieces/text.ts'
import { fileIssues } from '../issues/collect.ts'
import { unseenCountText } from '../talk/cards/summary.ts'

/** Shows how many issues and comments a file has, with buttons to step through them. Empty without any. */
export function renderAttentionBar(path: string): Html {
  const comments = pageState.comments.filter((comment) => comment.target.file === path)
  const news = comments.some((comment) => comment.unseen) && unseenCountText(comments)
  const open = comments.filter((comment) => comment.status === 'open')
  const delivered = open.filter((comment) => comment.delivered).length
  const issues = fileIssues(path)
  const counts = [
    news && html`<button data-attn="answer">${news}</button>`,
    issues[0] &&
      html`<button data-attn="issue">${severityDot(issues[0].sev)}${plural(issues.length, 'issue')}</button>`,
    open.length > 0 &&
      html`<button data-attn="comment" title="${open.length - delivered} waiting · ${delivered} delivered">○ ${open.length} open</button>`,
  ].filter((count) => count)
  if (counts.length === 0) return html``
  return html`<div class="attn">${counts.map((count, at) => [at > 0 && html`<i>·</i>`, count])}<span class="steps"><button class="ibtn" data-step="-1" data-tip="Previous" data-key="⇧N" aria-label="Previous">↑</button><button class="ibtn" data-step="1" data-tip="Next" data-key="n" aria-label="Next">↓</button></span></div>`
}
