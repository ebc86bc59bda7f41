import type { Closable } from '../core/layers/closable.ts'
import { closeLayer, isOpen } from '../core/layers/layers.ts'
import { redraw } from '../core/state/redraw.ts'
import { reviewState } from '../core/state/review-state.ts'
import { pageState } from '../core/state/state.ts'
import { peekBack, peekElement } from './detail/peek.ts'
import { closeCard, openCards } from './issues/open-cards.ts'
import { clearLineSelection } from './lines/selection.ts'
import { closeWhyCard, lastWhyCard } from './lines/why.ts'
import { legend } from './map/tools.ts'
import { closeGroup, closeIssue, stepBack } from './pane/actions.ts'
import { closePopovers, popoverOpen } from './pane/popovers.ts'
import { agentTabShown } from './pane/tab-row.ts'
import { cancelComposer, composerShown } from './talk/sending/composer.ts'

/** Everything in the map, the pane and the diff that Escape closes. */
export const closing = {
  why: { isOpen: () => lastWhyCard() !== undefined, close: () => closeWhyCard(lastWhyCard()!) },
  lines: { isOpen: () => reviewState.lineSel !== null, close: clearLineSelection },
  composer: { isOpen: composerShown, close: cancelComposer },
  group: { isOpen: () => reviewState.fileGroup !== null && !pageState.selectedId, close: closeGroup },
  legend: { isOpen: () => isOpen(legend), close: () => closeLayer(legend) },
  menus: { isOpen: popoverOpen, close: thenDraw(closePopovers) },
  agentTab: { isOpen: agentTabShown, close: thenDraw(() => (reviewState.agentTab = false)) },
  issueCard: { isOpen: () => openCards().length > 0, close: closeCard },
  issue: { isOpen: () => reviewState.issueSel !== null, close: closeIssue },
  homeFilter: {
    isOpen: () => reviewState.homeFilter !== null,
    close: thenDraw(() => (reviewState.homeFilter = null)),
  },
  peek: { isOpen: () => peekElement() !== null, close: peekBack },
  node: { isOpen: () => pageState.selectedPath.length > 0, close: stepBack },
} satisfies Record<string, Closable>

function thenDraw(run: () => void): () => void {
  return () => {
    run()
    redraw('pane')
  }
}
