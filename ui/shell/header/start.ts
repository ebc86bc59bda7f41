import type { Analysis, AnalysisSummary } from '../../../common/records/analysis.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { changeOpen, changeTitle, currentChange } from '../../core/changes.ts'
import { setView } from '../../core/redraw.ts'
import { pageState } from '../../core/state.ts'
import { draw } from '../../kit/draw.ts'
import { byId } from '../../kit/elements.ts'
import { type Html, html } from '../../kit/html.ts'
import { grouped, plural } from '../../kit/text.ts'

/** The header over the map. */
export function startHeader(): void {
  setView('header', () => {
    const change = currentChange()
    if (!change) return
    draw(byId('curTitle'), html`${change.repo}`)
    draw(byId('hTitle'), html`${changeTitle(change)}`)
    draw(byId('stats'), statsView(change, changeOpen() ? pageState.A : null))
  })
}

/** The row under the title: the branch, what it is compared with, and how much changed. */
function statsView(change: WorkItem, analysis: Analysis | null): Html {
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

/** Loads the open change again from the start. */
export function refreshChange(): void {}
