import { aidsState } from '../../core/aids-state.ts'
import { mapLayout } from '../../core/review-state.ts'
import { pageState } from '../../core/state.ts'
import { draw } from '../../kit/draw.ts'
import { byId } from '../../kit/elements.ts'
import { on } from '../../kit/events.ts'
import { html } from '../../kit/html.ts'
import { icons } from '../../kit/icons.ts'
import { mapControls } from './view.tsx'

const ZOOM_STEP = 1.2

/** The map tells its zoom. */
export function showZoom(zoom: number): void {
  mapLayout.mapZoom = zoom
  renderZoomBar()
}

export function renderZoomBar(): void {
  const bar = byId('zoombar')
  bar.hidden = !pageState.A || aidsState.mainView !== 'map'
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
