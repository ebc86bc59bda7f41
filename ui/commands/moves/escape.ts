import { closing as aids } from '../../aids/closing.ts'
import type { Closable } from '../../core/layers/closable.ts'
import { closeLayer, isOpen } from '../../core/layers/layers.ts'
import { closing as review } from '../../review/closing.ts'
import { toggleWide } from '../../review/map/wide.ts'
import { drawer } from '../../review/pane/drawer.ts'
import { closeFind, findOpen } from '../../review/pane/find/find.ts'
import { keySheetOpen, toggleKeySheet } from '../keys/start.ts'

/** Closes the first open item in the order below: one for each key press. */
export function stepBack(): void {
  closingOrder()
    .find((step) => step.isOpen())
    ?.close()
}

function closingOrder(): Closable[] {
  return [
    { isOpen: keySheetOpen, close: () => toggleKeySheet(false) },
    review.why,
    { isOpen: () => review.lines.isOpen() && review.composer.isOpen(), close: () => review.composer.close() },
    review.lines,
    aids.explain,
    review.group,
    { isOpen: findOpen, close: closeFind },
    aids.more,
    review.legend,
    review.menus,
    review.agentTab,
    review.composer,
    aids.walkMenu,
    aids.walk,
    review.issueCard,
    review.issue,
    review.homeFilter,
    review.peek,
    review.node,
    { isOpen: () => isOpen(drawer), close: () => closeLayer(drawer) },
    { isOpen: () => document.body.classList.contains('wide'), close: toggleWide },
  ]
}
