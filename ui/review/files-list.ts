import type { AnalysisFile } from '../../common/records/analysis.ts'
import { changeOpen } from '../core/changes.ts'
import { setView } from '../core/redraw.ts'
import { pageState } from '../core/state.ts'
import { draw } from '../kit/draw.ts'
import { byId } from '../kit/elements.ts'
import { type Html, html } from '../kit/html.ts'
import { grouped } from '../kit/text.ts'

/** The pane, as long as it has only the change's files to show. */
export function startFilesList(): void {
  setView('pane', () => {
    if (changeOpen()) draw(byId('pane'), html`<ul class="files">${pageState.A!.files.map(fileView)}</ul>`)
  })
}

function fileView(file: AnalysisFile): Html {
  const cut = file.path.lastIndexOf('/') + 1
  return html`<li class="frow" data-file="${file.path}" title="${file.path}">
    <span class="name cut">${file.path.slice(cut)}</span>
    <span class="plus">${file.added > 0 && `+${grouped(file.added)}`}</span>
    <span class="minus">${file.removed > 0 && `−${grouped(file.removed)}`}</span>
  </li>`
}
