import { closeLayer, isOpen, type Layer, openLayer, placeBelow, toggleLayer } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { redraw } from '../../core/state/redraw.ts'
import { minimapOn, wideMode } from '../../core/state/review-state.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { edgeSampleSvg, icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { EDGE_LEGEND } from '../../kit/pieces/vocabulary.ts'
import { toggleWide } from './wide.ts'

const button = '#toolMoreBtn'

const draw = () => redraw('toolbar')
const menu = menuLayer('toolMenu', 'toolMoreBtn', draw)
export const legend: Layer = { el: () => document.getElementById('legend'), button, cascade: true, draw }

export function toggleMinimap(): void {
  minimapOn.on = !minimapOn.on
  redraw('toolbar')
  redraw('map')
}

export function toolsHtml(): Html {
  const open = isOpen(menu)
  return html`<button id="toolMoreBtn" class="ibtn" aria-label="More map tools" aria-haspopup="menu" aria-expanded="${String(open)}" data-tip="Fit, minimap, layout, legend, full screen">${icons.dots}</button>${
    open && menuHtml()
  }${isOpen(legend) && legendHtml()}`
}

function menuHtml(): Html {
  const { on } = minimapOn
  return html`<div id="toolMenu" class="menu" role="menu"><button id="toolMinimap" role="menuitemcheckbox" aria-checked="${String(on)}">Minimap${on && icons.check}${keysHtml('m')}</button><button id="toolReset" role="menuitem">Reset layout…</button><button id="toolLegend" role="menuitem">Legend</button><hr><button id="toolWide" role="menuitem">${wideMode.on ? 'Exit full screen' : 'Full screen'}${keysHtml('⌘\\')}</button></div>`
}

function legendHtml(): Html {
  return html`<div id="legend" class="pop" role="dialog" aria-label="Legend"><h4>Legend</h4>${EDGE_LEGEND.map(
    ({ kind, text }) => html`<div class="lrow">${edgeSampleSvg(kind)}${text}</div>`,
  )}<p>Dashed boxes are files the change passes through without editing.</p><p>A bar on the left marks a box that needs a look: amber to review, red when it breaks. Drag a box to move it; select one to resize it.</p></div>`
}

export function placeTools(): void {
  const anchor = document.querySelector(button)
  const widths = { toolMenu: 240, legend: 260 }
  for (const [id, width] of Object.entries(widths)) {
    const el = document.getElementById(id)
    if (el && anchor) placeBelow(el, anchor, { width, align: 'right' })
  }
}

export function startTools(askReset: () => void): void {
  const items = { toolMinimap: toggleMinimap, toolReset: askReset, toolWide: toggleWide }
  on('click', button, () => toggleLayer(menu))
  on('click', '#toolLegend', () => openLayer(legend))
  for (const [id, run] of Object.entries(items)) {
    on('click', `#${id}`, () => {
      closeLayer(menu)
      run()
    })
  }
}
