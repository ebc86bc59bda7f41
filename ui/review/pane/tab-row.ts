import { canWalk } from '../../core/change/changes.ts'
import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { type PanelTab, pageState } from '../../core/state/state.ts'
import { tourState } from '../../core/walk-model.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { higherLayers } from '../higher-layers.ts'
import { selectedNode } from '../model/selection.ts'
import { issuesState } from '../model/state.ts'
import { type NodeTab, panelTabs } from '../model/tabs.ts'
import { needsAnswer } from '../model/thread-state.ts'
import { agentTabAvailable, openAgentTab } from '../talk/agent-tab.ts'

/** `review` is the change overview, next to its walkthrough and the Agent tab. */
export type RowTab = PanelTab | 'review' | 'walk' | 'agent'

interface RowEntry {
  tab: RowTab
  label: string
}

/** Returns all tabs of the row in order, or none if there are fewer than two. */
export function rowTabs(nodeTabs: readonly NodeTab[], can: { walk: boolean; agent: boolean }): RowEntry[] {
  const tabs: RowEntry[] = [...nodeTabs]
  if (tabs.length === 0 && (can.agent || can.walk)) tabs.push({ tab: 'review', label: 'Review' })
  if (can.walk) tabs.push({ tab: 'walk', label: 'Walkthrough' })
  if (can.agent) tabs.push({ tab: 'agent', label: 'Agent' })
  return tabs.length > 1 ? tabs : []
}

/** Renders the tabs of a node, or those of the change if `nodeTabs` is empty. */
export function renderPaneTabs(nodeTabs: readonly NodeTab[]): void {
  const row = byId('tabs')
  const tabs = tabsNow(nodeTabs)
  row.hidden = tabs.length === 0
  draw(row, html`${tabs.map(tabHtml)}`)
}

function tabsNow(nodeTabs: readonly NodeTab[]): RowEntry[] {
  return rowTabs(nodeTabs, { walk: canWalk(), agent: agentTabAvailable() })
}

/** Opens a tab by its position in the row, from 1. */
export function choosePlace(place: number): void {
  const node = selectedNode()
  const entry = tabsNow(node ? panelTabs(node) : [])[place - 1]
  if (entry && !byId('tabs').hidden) chooseTab(entry.tab)
}

function tabHtml({ tab, label }: RowEntry, at: number): Html {
  const on = isOn(tab)
  const hint = tab === 'walk' ? 'w' : `⌥⌘${at + 1}`
  const tip = tab !== 'agent' && label
  const text = tab === 'walk' ? higherLayers.walkthroughTabTitle() : label
  const needsYou =
    tab === 'agent' &&
    pageState.comments.some((comment) => comment.unseen || needsAnswer(comment)) &&
    html`<i class="tneed" role="img" aria-label="needs you"></i>`
  return html`<button data-t="${tab}" class="${on && 'on'}" aria-pressed="${String(on)}" data-tip="${tip}" data-key="${tip && hint}">${text}${needsYou}</button>`
}

function isOn(tab: RowTab): boolean {
  const agent = agentTabShown()
  if (tab === 'agent') return agent
  if (tab === 'walk') return !agent && tourState.tour !== null
  return !agent && !tourState.tour && (tab === 'review' || tab === pageState.tab)
}

export function agentTabShown(): boolean {
  return reviewState.agentTab && agentTabAvailable()
}

export function chooseTab(tab: RowTab): void {
  if (tab === 'walk') {
    higherLayers.openWalkthrough()
    return
  }
  // Leaving the walkthrough redraws the page and opens the code, so set the tab afterwards.
  if (tourState.tour) higherLayers.leaveWalkthrough()
  if (tab === 'agent') {
    openAgentTab(false)
    return
  }
  reviewState.agentTab = false
  if (tab !== 'review') pageState.tab = tab
  issuesState.reachPop = null
  redraw('pane')
}
