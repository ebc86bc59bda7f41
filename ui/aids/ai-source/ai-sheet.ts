import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { setView } from '../../core/state/redraw.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byIdOrNew } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { loadSetupInfo } from '../setup/setup-info.ts'
import { dismissAiNudge, firstLocalServer } from './ai-nudge.ts'
import { type AiTab, type AiView, aiPane, aiTabsHtml } from './ai-panes.ts'
import { aiState, aiView, lookUnlessLooking, onChosen, startAiSource, turnAiOn, type WriteAgain } from './ai-source.ts'

const layer: Layer = {
  el: () => document.getElementById('aisheet'),
  modal: true,
  close: () => layer.el()?.remove(),
}

const close = () => closeLayer(layer)

let openSettings: (section: 'ai') => void

export function startAi(above: { openSettings: typeof openSettings; writeAgain: WriteAgain }): void {
  openSettings = above.openSettings
  setView('aisheet', drawSheet)
  onChosen(close)
  startAiSource(above.writeAgain)
  on('click', '#aiTurnOn', () => void turnAiOn())
  on('click', '#aiNudge', () => openAiSheet(firstLocalServer() && 'local'))
  on('click', '#aisheet', (veil, { target }) => (target === veil ? close() : 'pass'))
  on('submit', '#aisheet form', (_, event) => event.preventDefault())
  on('click', '#aiLater', () => {
    close()
    dismissAiNudge()
  })
}

export function openAiSheet(tab: AiTab | null = null): void {
  // The switch to turn AI on is in the settings.
  if (aidsState.aiDisabled) {
    openSettings('ai')
    return
  }
  aiState.tab = tab
  byIdOrNew('aisheet', { className: 'sheet' })
  drawSheet()
  openLayer(layer)
  document.querySelector<HTMLElement>('#aisheet [aria-selected=true], #aiLater')?.focus({ preventScroll: true })
  void loadSetupInfo().then(drawSheet)
  lookUnlessLooking()
}

function drawSheet(): void {
  const el = layer.el()
  if (el) draw(el, sheetHtml(aiView()))
}

function sheetHtml(view: AiView): Html {
  const { body, action, after } = aiPane(view)
  return html`<form role="dialog" aria-modal="true" aria-labelledby="aiTitle" class="card aipane"><h2 id="aiTitle">Write summaries for each PR?</h2>${aiTabsHtml(view)}${body}${after}<footer><button type="button" id="aiLater" class="btn">Not now</button>${action}</footer></form>`
}
