import { changeTitle, currentChange } from '../core/changes.ts'
import { followEngine, onConnection, onEngine } from '../core/engine-events.ts'
import { renderAll, setView } from '../core/redraw.ts'
import { analysisCache, listFlags, pageState } from '../core/state.ts'
import { draw } from '../kit/draw.ts'
import { byId } from '../kit/elements.ts'
import { on } from '../kit/events.ts'
import { html } from '../kit/html.ts'
import { changesView, projectView } from './changes.ts'
import { filesView } from './files.ts'
import { statsView } from './header.ts'
import { fetchError, forgetVersions, loadChanges, noteAnalysis, openChange, showChanges } from './open-change.ts'

/** Sets the page going: its listeners first, then the engine. */
export function startPage(): void {
  setView('sidebar', drawSidebar)
  setView('header', drawChange)
  on('click', '#sessions [data-s]', (row) => {
    const id = row.dataset.s!
    if (id === pageState.cur) return
    byId('pane').scrollTop = 0
    openChange(id)
  })
  onEngine('sessions', showChanges)
  onEngine('analysis', ({ session, version }) => noteAnalysis(session, version))
  onEngine('progress', ({ session, ...progress }) => {
    const change = pageState.sessions.find((each) => each.id === session)
    if (change) change.progress = progress
    renderAll()
  })
  onConnection((state) => {
    byId('conn').hidden = state !== 'lost'
    if (state === 'again') forgetVersions()
  })
  // "4 min ago" must not stand still while nothing happens.
  setInterval(renderAll, 30_000)
  followEngine(loadChanges)
}

function drawSidebar(): void {
  const { sessions, cur } = pageState
  draw(byId('proj'), projectView(listFlags.repoList, currentChange()))
  draw(byId('sessions'), changesView(sessions, listFlags.repoList, cur ?? ''))
}

function drawChange(): void {
  const change = currentChange()
  byId('reviewView').hidden = !change
  if (!change) return
  const analysis = analysisCache.get(change.id)
  draw(byId('curTitle'), html`${change.repo}`)
  draw(byId('hTitle'), html`${changeTitle(change)}`)
  draw(byId('stats'), statsView(change, analysis))
  draw(byId('pane'), filesView(change, analysis, fetchError))
}
