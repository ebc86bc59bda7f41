import { setView } from '../../core/state/redraw.ts'
import { readOpenFolds } from './filters.ts'
import { renderMap } from './render.ts'
import { renderMapToolbar, startToolbar } from './toolbar.ts'
import { renderZoomBar, startZoomBar } from './zoom-bar.ts'

export function startMap(): void {
  readOpenFolds()
  setView('map', renderMap)
  setView('toolbar', () => {
    renderMapToolbar()
    renderZoomBar()
  })
  startToolbar()
  startZoomBar()
}
