import { followEngine, onConnection, onEngine } from '../core/engine-events.ts'
import { onRedraw, redraw } from '../core/redraw.ts'
import { openedChange, pageState } from '../core/state.ts'
import { draw } from '../kit/draw.ts'
import { byId } from '../kit/elements.ts'
import { on } from '../kit/events.ts'
import { html } from '../kit/html.ts'
import { changeTitle } from './change-words.ts'
import { changesView, projectView } from './changes.ts'
import { filesView } from './files.ts'
import { statsView } from './header.ts'
import { loadChanges, noteAnalysis, openChange, showChanges } from './open-change.ts'

/** Sets the page going: its listeners first, then the engine. */
export function startPage(): void {
  onRedraw(drawShell)
  on('click', '#sessions [data-s]', (row) => {
    const id = row.dataset.s!
    if (id === pageState.open) return
    byId('pane').scrollTop = 0
    openChange(id)
  })
  onEngine('sessions', showChanges)
  onEngine('analysis', ({ session, version }) => noteAnalysis(session, version))
  onEngine('progress', ({ session, ...progress }) => {
    const change = pageState.changes?.find((each) => each.id === session)
    if (change) change.progress = progress
    redraw()
  })
  onConnection((state) => {
    byId('conn').hidden = state !== 'lost'
  })
  // "4 min ago" must not stand still while nothing happens.
  setInterval(redraw, 30_000)
  followEngine(loadChanges)
}

function drawShell(): void {
  const { changes, repos, open, analyses, fetchError } = pageState
  if (!changes) return
  const change = openedChange()
  draw(byId('proj'), projectView(repos, change))
  draw(byId('sessions'), changesView(changes, repos, open))
  byId('reviewView').hidden = !change
  if (!change) return
  const analysis = analyses.get(change.id)
  draw(byId('curTitle'), html`${change.repo}`)
  draw(byId('hTitle'), html`${changeTitle(change)}`)
  draw(byId('stats'), statsView(change, analysis))
  draw(byId('pane'), filesView(change, analysis, fetchError))
}
