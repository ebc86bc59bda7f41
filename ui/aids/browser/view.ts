import { changeOpen } from '../../core/change/changes.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw, setView } from '../../core/state/redraw.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { startActions } from './actions.ts'
import { setControl } from './control.ts'
import { emptyHtml } from './empty.ts'
import { startPageKeys } from './page-keys.ts'
import { startPointer } from './pointer.ts'
import { startQuestions } from './question.ts'
import { refreshBrowser, showsOtherChange, startRefreshing } from './refresh.ts'
import { type Overlay, overlay } from './stream/overlay.ts'
import { screenEl, stageEl } from './stream/screen.ts'
import { activeTab, browserShown, liveState } from './stream/tabs.ts'
import { drawBar, tabsHtml } from './toolbar.ts'
import { selectTab, sendSize } from './watching.ts'

/** Adds the live view of the agents' browser, which can replace the map. */
export function startBrowserView(over: Overlay): void {
  Object.assign(overlay, over)
  addView()
  startPointer()
  startPageKeys()
  startActions()
  startRefreshing()
  startQuestions()
  new ResizeObserver(() => sendSize()).observe(stageEl())
  setView('browser', drawView)
  on('click', '#segMap', () => switchMainView('map'))
  on('click', '#segBrowser', () => switchMainView('browser'))
}

function addView(): void {
  const view = document.createElement('section')
  Object.assign(view, { id: 'browserView', hidden: true, ariaLabel: 'Browser' })
  draw(
    view,
    html`<div id="bvEmpty" class="empty" hidden></div><div id="bvTabs" role="group" aria-label="Tabs"></div><div id="bvBar" role="toolbar" aria-label="Browser"></div><div id="bvStage"><canvas tabindex="0"></canvas><p>Connecting…</p><form id="bvAsk" role="dialog" aria-label="Question of the page" hidden></form></div>`,
  )
  document.querySelector('.mapwrap')!.append(view)
}

function drawView(): void {
  byId('browserView').hidden = !browserShown()
  if (!browserShown()) return
  if (showsOtherChange()) void refreshBrowser()
  const [empty, tabs, stage] = [byId('bvEmpty'), byId('bvTabs'), stageEl()]
  const missing = emptyHtml(changeOpen())
  for (const el of [tabs, byId('bvBar'), stage]) el.hidden = missing !== undefined
  empty.hidden = missing === undefined
  if (missing) {
    selectTab(null)
    draw(empty, missing)
    return
  }
  stage.classList.toggle('control', liveState.inControl)
  stage.classList.toggle('device', liveState.device !== '')
  const { title = '' } = activeTab() ?? {}
  screenEl().ariaLabel = `Live view of ${title || 'the page'}`
  draw(tabs, tabsHtml())
  drawBar()
  overlay.draw()
  // When the user takes control, the page is resized to the stage.
  sendSize()
}

function switchMainView(to: 'map' | 'browser'): void {
  aidsState.mainView = to
  byId('browserView').parentElement!.classList.toggle('browsing', to === 'browser')
  if (to === 'browser') void refreshBrowser()
  else {
    selectTab(null)
    setControl(false)
    overlay.setOn(false)
    // Wait until the map has its size back.
    requestAnimationFrame(() => requestAnimationFrame(() => browserShown() || redraw('map')))
  }
  redraw('toolbar')
  drawView()
}
