import { fill, ports } from '../../core/ports.ts'
import { redraw, renderAll, setView } from '../../core/redraw.ts'
import { reviewState } from '../../core/review-state.ts'
import { pageState } from '../../core/state.ts'
import { byId } from '../../kit/elements.ts'
import { fitNames } from '../../kit/fit-names.ts'
import { setSelectionPath } from '../model/selection.ts'
import { issuesState, paneState } from '../model/state.ts'
import { defaultTab, readyTabs } from '../model/tabs.ts'
import { closeGroup, closeIssue, startActions, stepBack } from './actions.ts'
import { panelRows, takeFocus } from './focus.ts'
import { noteScroll, renderPane } from './pane.ts'
import { closePopovers, popoverOpen } from './popovers.ts'

/** Puts the pane's view, controls and port members in place. */
export function startPane(): void {
  setView('pane', renderPane)
  startActions()
  const refit = new ResizeObserver((seen) => {
    for (const { target } of seen) {
      fitNames(target)
      ports.aids.fitRoutes(target)
    }
  })
  for (const id of ['phead', 'pane']) refit.observe(byId(id))
  byId('pane').addEventListener('scroll', noteScroll, { passive: true })
  fill('review', {
    panelTabs: readyTabs,
    defaultTab: (node) => defaultTab(node, pageState.A ?? { ops: [], viaServices: [] }),
    panelRows,
    takeFocus,
    showSection,
  })
  Object.assign(ports.review.closing, {
    group: { isOpen: () => reviewState.fileGroup !== null && !pageState.sel, close: closeGroup },
    menus: { isOpen: popoverOpen, close: thenDraw(closePopovers) },
    agentTab: {
      isOpen: () => reviewState.agentTab && ports.review.agentTabAvailable(),
      close: thenDraw(() => (reviewState.agentTab = false)),
    },
    issue: { isOpen: () => reviewState.issueSel !== null, close: closeIssue },
    homeFilter: {
      isOpen: () => reviewState.homeFilter !== null,
      close: thenDraw(() => (reviewState.homeFilter = null)),
    },
    node: { isOpen: () => pageState.path.length > 0, close: stepBack },
  })
}

function thenDraw(run: () => void): () => void {
  return () => {
    run()
    redraw('pane')
  }
}

/** Unfolds a section of the overview and goes there. */
function showSection(section: 'risks' | 'files' | 'issues'): void {
  setSelectionPath([])
  reviewState.fileGroup = null
  reviewState.homeFilter = null
  reviewState.agentTab = false
  if (section === 'files') paneState.readAll = true
  if (section === 'issues') issuesState.issuesMore = true
  renderAll()
  byId('pane').querySelector(`[data-section="${section}"]`)?.scrollIntoView({ block: 'start' })
}
