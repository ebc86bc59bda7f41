import { aidsState } from '../../core/state/aids-state.ts'
import { mapLayout } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { mapControls } from './drawing/view.tsx'

const ZOOM_STEP = 1.2

/** Called by the map when its zoom changes. */
export function showZoom(zoom: number): void {
  mapLayout.mapZoom = zoom
  renderZoomBar()
}

export function renderZoomBar(): void {
  const bar = byId('zoombar')
  bar.hidden = !pageState.analysis || aidsState.mainView !== 'map'
  draw(
    bar,
    html`<button id="zoomOut" aria-label="Zoom out" data-tip="Zoom out" data-key="-">−</button><button id="zoomPct" data-tip="Back to 100%">${Math.round(
      mapLayout.mapZoom * 100,
    )}%</button><button id="zoomIn" aria-label="Zoom in" data-tip="Zoom in" data-key="=">+</button><hr><button id="zoomFit" aria-label="Fit the whole map" data-tip="Fit the whole map" data-key="⇧1">${icons.fit}</button>`,
  )
}

export function startZoomBar(): void {
  on('click', '#zoomOut', () => mapControls.zoomBy(1 / ZOOM_STEP))
  on('click', '#zoomPct', () => mapControls.zoomTo(1))
  on('click', '#zoomIn', () => mapControls.zoomBy(ZOOM_STEP))
  on('click', '#zoomFit', () => mapControls.fit())
}
