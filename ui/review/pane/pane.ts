import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { changeOpen, currentChange } from '../../core/change/changes.ts'
import { fitChangeNames } from '../../core/change/fit-change-names.ts'
import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { markViewed, viewedState } from '../../core/viewed.ts'
import { currentStep, tourState, walkSteps } from '../../core/walk-model.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { drawDiff, renderCodeTab } from '../code/view.ts'
import { renderFlowTab } from '../detail/flow.ts'
import { drawPeek } from '../detail/peek-view.ts'
import { renderSchemaTab } from '../detail/schema.ts'
import { renderUsagesTab } from '../detail/usages.ts'
import { higherLayers } from '../higher-layers.ts'
import { issueByKey } from '../issues/collect.ts'
import { issueViewHtml } from '../issues/issue-view.ts'
import { changedFileOf, codeFileOf, selectedNode } from '../model/selection.ts'
import { nodeDetailState } from '../model/state.ts'
import { type NodeTab, panelTabs } from '../model/tabs.ts'
import { drawAgentList, renderAgentTab } from '../talk/agent-tab.ts'
import { watchUnseenCards } from '../talk/cards/seen.ts'
import { placeDrawer } from './drawer.ts'
import { fileGroupHtml } from './file-group.ts'
import { findAgain } from './find/find.ts'
import { handFocus, keepThread } from './focus.ts'
import { changeHeadHtml, groupHeadHtml, issueHeadHtml, nodeHeadHtml, trayHeadHtml } from './head.ts'
import { darkenMap } from './light-map.ts'
import { changeOverviewHtml } from './overview/overview.ts'
import { placePopovers } from './popovers.ts'
import { agentTabShown, renderPaneTabs } from './tab-row.ts'

const LOOKS = ['home', 'codetab', 'peeking', 'walking', 'agenttab'] as const

interface PaneView {
  /** Identifies the content. When the key changes, the pane starts at its top. */
  key: string
  head?: Html
  /** Undefined hides the row. */
  tabs?: readonly NodeTab[]
  body: Html
  looks?: readonly (typeof LOOKS)[number][]
}

let shownKey = ''

/** Scroll positions of the overviews, by their keys, for users who return after each file. */
const overviewTops = new Map<string, number>()

/** Call this when the pane was scrolled. Reading the position during a redraw would force a layout. */
export function noteScroll(): void {
  if (shownKey.startsWith('change ')) overviewTops.set(shownKey, byId('pane').scrollTop)
}

/** Redraws the pane immediately, so the caller can scroll and set the focus right after. */
export function renderPane(): void {
  const { noteTray } = higherLayers
  if (noteTray.on()) {
    show({ key: 'notes', head: trayHeadHtml(noteTray.trayTitle(), noteTray.count()), body: noteTray.trayHtml() })
    redraw('marks')
    return
  }
  dropStrayLines()
  const keyBefore = shownKey
  keepThread(() => show(chooseView()))
  placePopovers()
  redraw('marks')
  placeDrawer()
  findAgain(shownKey !== keyBefore)
  handFocus()
}

/** Clears the selected lines when the code of their file is no longer shown. */
function dropStrayLines(): void {
  const { lineSel } = reviewState
  if (!lineSel) return
  const node = selectedNode()
  const codeShown = pageState.tab === 'code' || tourState.tour !== null
  if (!node || codeFileOf(node) !== lineSel.file || !codeShown || agentTabShown()) reviewState.lineSel = null
}

function chooseView(): PaneView {
  const analysis = changeOpen() ? pageState.analysis : null
  if (!analysis) return { key: '', body: html`` }
  const issue = reviewState.issueSel === null ? undefined : issueByKey(reviewState.issueSel)
  if (issue) return { key: `issue ${issue.key}`, head: issueHeadHtml(issue), body: issueViewHtml(issue) }
  reviewState.issueSel = null
  const { fileGroup } = reviewState
  if (fileGroup && !pageState.selectedId) {
    const { text } = fileGroup
    return { key: `group ${text}`, head: groupHeadHtml(fileGroup), body: fileGroupHtml(analysis, fileGroup) }
  }
  const node = selectedNode()
  return node ? nodeView(node) : changeView(analysis)
}

function changeView(analysis: Analysis): PaneView {
  const change = currentChange()
  const { tour } = tourState
  const view = { key: `change ${pageState.openId}`, head: change && changeHeadHtml(change, analysis), tabs: [] }
  if (agentTabShown()) return agentView(view)
  if (!tour) return { ...view, body: changeOverviewHtml(analysis), looks: ['home'] }
  const step = tour.sub && currentStep()
  const header = (tour.sub || walkSteps().length > 0) && higherLayers.renderWalkHeader()
  return {
    ...view,
    key: `walk ${tour.step}`,
    body: html`${header}${step ? higherLayers.renderCommentWalkStep() : higherLayers.renderWalkHero()}`,
  }
}

function agentView(view: Pick<PaneView, 'head' | 'tabs'>): PaneView {
  return { ...view, key: `agent ${pageState.openId}`, body: renderAgentTab(), looks: ['agenttab'] }
}

function nodeView(node: MapNode): PaneView {
  const tabs = panelTabs(node)
  if (tabs[0] && !tabs.some(({ tab }) => tab === pageState.tab)) pageState.tab = tabs[0].tab
  markViewedOnce(node)
  const { tour } = tourState
  const view = { head: nodeHeadHtml(node), tabs }
  if (agentTabShown()) return agentView(view)
  const code = nodeDetailState.peek.length > 0 ? 'peeking' : 'codetab'
  if (tour && currentStep()) {
    const key = `step ${tour.step}`
    const step = tour.sub ? higherLayers.renderCommentWalkStep() : renderCodeTab(key === shownKey)
    return {
      ...view,
      key,
      body: html`${higherLayers.renderWalkHeader()}${step}`,
      looks: [code, 'walking'],
    }
  }
  const { openId, tab } = pageState
  const key = `${tab} ${openId} ${node.id} ${codeFileOf(node)}`
  const bodies = {
    code: () => renderCodeTab(key === shownKey),
    flow: renderFlowTab,
    usages: renderUsagesTab,
    schema: renderSchemaTab,
  }
  return {
    ...view,
    key,
    body: bodies[tab](),
    looks: tab === 'code' ? [code] : [],
  }
}

/**
 * Marks a changed file as viewed when it is opened, unless it was edited since the last view: then it first shows what
 * is new. If the user removes the mark, it stays off while the file is open.
 */
function markViewedOnce(node: MapNode): void {
  // An entry point shows its file only on the Code tab.
  const isOpen = node.type !== 'entry' || pageState.tab === 'code'
  if (!isOpen || pageState.selectedId === pageState.autoViewedSel) return
  pageState.autoViewedSel = pageState.selectedId
  const path = changedFileOf(node)
  if (!path || viewedState(path)) return
  // Except for the list of changes, everything that shows the mark is redrawn with the selection.
  void markViewed(path, true)
  queueMicrotask(() => redraw('list'))
}

function show({ key, head, tabs, body, looks = [] }: PaneView): void {
  const top = byId('phead')
  top.hidden = !head
  const drawnAnew = draw(top, head ?? html``) ? [top] : []
  if (tabs) renderPaneTabs(tabs)
  else byId('tabs').hidden = true
  const pane = byId('pane')
  for (const look of LOOKS) pane.classList.toggle(look, looks.includes(look))
  if (draw(pane, body)) drawnAnew.push(pane)
  drawDiff()
  drawPeek()
  drawAgentList()
  watchUnseenCards()
  // Measure the page only from here on, so that it is laid out once.
  if (key !== shownKey) {
    pane.scrollTop = overviewTops.get(key) ?? 0
    // Removing the row under the pointer fires no event, so its highlighting would stay.
    darkenMap()
  }
  shownKey = key
  for (const el of drawnAnew) {
    fitChangeNames(el)
    higherLayers.fitRoutes(el)
  }
}
