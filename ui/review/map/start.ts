import { closeLayer, isOpen } from '../../core/layers.ts'
import { fill, ports } from '../../core/ports.ts'
import { setView } from '../../core/redraw.ts'
import { pageState } from '../../core/state.ts'
import { entriesReaching, entryTraces, pathFocus } from '../flow/focus.ts'
import { readOpenFolds, setChangedOnly } from './filters.ts'
import { renderMap } from './render.ts'
import { renderMapToolbar, startToolbar } from './toolbar.ts'
import { legend, toggleMinimap } from './tools.ts'
import { mapControls } from './view.tsx'
import { toggleWide } from './wide.ts'
import { renderZoomBar, startZoomBar } from './zoom-bar.ts'

/** Puts the map's views, handlers and port members in place. */
export function startMap(): void {
  readOpenFolds()
  setView('map', renderMap)
  setView('toolbar', () => {
    renderMapToolbar()
    renderZoomBar()
  })
  startToolbar()
  startZoomBar()
  const focusGraph = () => pageState.A && pathFocus(pageState.A, pageState.path)
  fill('review', {
    mapControls,
    resetLayout: mapControls.resetLayout,
    toggleMinimap,
    setChangedOnly,
    toggleWide,
    focusGraph,
    mapFiles: () =>
      (pageState.A?.nodes ?? []).flatMap((node) =>
        node.type === 'file' && focusGraph()?.nodes.has(node.id) ? node.file : [],
      ),
    entryTraces: () => (pageState.A ? entryTraces(pageState.A) : new Map()),
    entriesReaching: (id) => (pageState.A ? entriesReaching(pageState.A, id) : []),
  })
  ports.review.closing.legend = { isOpen: () => isOpen(legend), close: () => closeLayer(legend) }
}
