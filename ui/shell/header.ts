import type { Analysis, AnalysisSummary } from '../../common/records/analysis.ts'
import type { WorkItem } from '../../common/records/work.ts'
import { type Html, html } from '../kit/html.ts'
import { grouped, plural } from '../kit/text.ts'

/** The row under the title: the branch, what it is compared with, and how much changed. */
export function statsView(change: WorkItem, analysis: Analysis | undefined): Html {
  const branch = change.branch === '(detached)' ? change.head || 'detached' : change.review?.branch || change.branch
  // On the main branch only what isn't committed counts.
  const base = !change.onMain && (change.review?.baseRef || change.target || change.stackedOn)
  const facts = [
    analysis && filesFact(analysis.summary),
    change.ahead > 0 && html`${plural(change.ahead, 'commit')} ahead`,
  ]
  return html`<span class="branch cut">${branch}</span>${base && html`<span class="base">→ ${base}</span>`}
    ${facts.map((fact) => fact && html`<span class="fact">${fact}</span>`)}`
}

function filesFact({ filesChanged, linesAdded, linesRemoved }: AnalysisSummary): Html {
  return html`${plural(filesChanged, 'file')} <span class="plus">+${grouped(linesAdded)}</span> <span class="minus">−${grouped(linesRemoved)}</span>`
}
