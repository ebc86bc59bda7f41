import type { Closable } from '../core/layers/closable.ts'
import { closeLayer, isOpen } from '../core/layers/layers.ts'
import { aidsState } from '../core/state/aids-state.ts'
import { tourState } from '../core/walk-model.ts'
import { closeExplain } from './explain/explain.ts'
import { showMore } from './story/strip.ts'
import { switchMenu } from './walks/views/comment-walk-menu.ts'
import { closeStep } from './walks/walking/leaving.ts'

/** The reading aids that Escape can close. */
export const closing = {
  explain: { isOpen: () => aidsState.explainOpen !== null, close: closeExplain },
  more: { isOpen: () => aidsState.stripMore, close: () => showMore(false) },
  walkMenu: { isOpen: () => isOpen(switchMenu), close: () => closeLayer(switchMenu) },
  walk: { isOpen: () => tourState.tour !== null, close: closeStep },
} satisfies Record<string, Closable>
