import { nodesById } from '../../core/change/change-index.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { oncePerFrame } from '../../kit/markup/once-per-frame.ts'
import { hoverState } from '../model/state.ts'

// The pointer crosses many rows in the time of one drawing.
const redrawMap = oncePerFrame(() => {
  if (aidsState.mainView === 'map') redraw('map')
})

/**
 * Lights nodes up while the pointer is over their row: a way through them, or all of a group. Neither ends it, nor do files
 * that aren't on the map.
 */
export function lightMap({ chain, ids }: { chain?: string[]; ids?: ReadonlySet<string> }): void {
  const isDrawn = (id: string) => pageState.analysis !== null && nodesById(pageState.analysis).has(id)
  pageState.hoverChain = chain?.some(isDrawn) ? chain : null
  hoverState.hoverIds = ids && [...ids].some(isDrawn) ? ids : null
  redrawMap()
}

/** The same when nothing is pointed at any more. */
export function darkenMap(): void {
  if (pageState.hoverChain || hoverState.hoverIds) lightMap({})
}
