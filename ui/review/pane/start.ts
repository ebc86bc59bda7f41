import { fitChangeNames } from '../../core/change/fit-change-names.ts'
import { renderAll, setView } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { higherLayers } from '../higher-layers.ts'
import { setSelectionPath } from '../model/selection.ts'
import { issuesState, paneState } from '../model/state.ts'
import { startActions } from './actions.ts'
import { noteScroll, renderPane } from './pane.ts'

export function startPane(): void {
  setView('pane', renderPane)
  startActions()
  const refit = new ResizeObserver((seen) => {
    for (const { target } of seen) {
      fitChangeNames(target)
      higherLayers.fitRoutes(target)
    }
  })
  for (const id of ['phead', 'pane']) refit.observe(byId(id))
  byId('pane').addEventListener('scroll', noteScroll, { passive: true })
}

export function showSection(section: 'risks' | 'files' | 'issues'): void {
  setSelectionPath([])
  reviewState.fileGroup = null
  reviewState.homeFilter = null
  reviewState.agentTab = false
  if (section === 'files') paneState.readAll = true
  if (section === 'issues') issuesState.issuesMore = true
  renderAll()
  byId('pane').querySelector(`[data-section="${section}"]`)?.scrollIntoView({ block: 'start' })
}
