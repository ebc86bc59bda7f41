import { nodesById } from '../../core/change/change-index.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { oncePerFrame } from '../../kit/markup/once-per-frame.ts'
import { hoverState } from '../model/state.ts'

// The pointer may cross many rows within a frame.
const redrawMap = oncePerFrame(() => {
  if (aidsState.mainView === 'map') redraw('map')
})

/**
 * Highlights nodes while the pointer is over their row: the routes through a chain, or all nodes of a group. Ends the
 * highlighting if neither is given or if none of them is on the map.
 */
export function lightMap({ chain, ids }: { chain?: string[]; ids?: ReadonlySet<string> }): void {
  const isDrawn = (id: string) => pageState.analysis !== null && nodesById(pageState.analysis).has(id)
  pageState.hoverChain = chain?.some(isDrawn) ? chain : null
  hoverState.hoverIds = ids && [...ids].some(isDrawn) ? ids : null
  redrawMap()
}

export function darkenMap(): void {
  if (pageState.hoverChain || hoverState.hoverIds) lightMap({})
}
