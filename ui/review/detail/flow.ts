import type { Analysis } from '../../../common/records/analysis.ts'
import type { EntryNode, MapNode } from '../../../common/records/map.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { panelSectionHtml } from '../../kit/pieces/sections.ts'
import { capitalize, compareNames } from '../../kit/pieces/text.ts'
import { kindLabels, nodeKind } from '../../kit/pieces/vocabulary.ts'
import { findNode } from '../flow/analysis-index.ts'
import { pathFocus } from '../flow/focus.ts'
import { selectedNode } from '../model/selection.ts'
import { flowTree } from '../model/state.ts'
import { nodeGlyph } from '../parts/routes.ts'
import { flowFolds, flowGroups, nodeName, statusWord } from './flow-groups.ts'
import { flowSteps, waysFrom } from './flow-steps.ts'
import { renderFlowTree } from './flow-tree.ts'

export function renderFlowTab(): Html {
  const { analysis, selectedPath } = pageState
  const start = selectedNode()
  const focus = analysis && pathFocus(analysis, selectedPath)
  if (!start || !focus) return html``
  const steps = flowSteps(analysis)(focus)
  const origin = originHtml(analysis, start, focus.nodes)
  const ways = waysFrom(start.id, steps)
  if (ways.size === 0) return html`${fromSection(origin)}<p class="empty">Nothing downstream of this step.</p>`
  if (flowTree.on) return html`${fromSection(origin)}${renderFlowTree(start, steps, focus.nodes.size)}`
  const { summary, sections } = flowGroups(analysis, start, steps, ways)
  return html`${fromSection(origin, summary)}${sections}`
}

function fromSection(origin: Html, summary?: Html): Html {
  return panelSectionHtml('From', html`${origin}${summary}`, undefined, 'ffrom')
}

/** Shows where the flow begins: at the first entry point that leads to the selected node, or at the node itself. */
function originHtml(analysis: Analysis, node: MapNode, lit: ReadonlySet<string>): Html {
  const upstream = entriesAbove(analysis, lit)
  const start = node.type === 'entry' ? node : (upstream[0] ?? node)
  const others = upstream.filter((entry) => entry !== start)
  const kind = start.type === 'entry' ? capitalize(start.root) : kindLabels[nodeKind(start)]
  const words = [kind, statusWord(start)].filter(Boolean).join(' · ')
  const name = html`${nodeGlyph(start)}<span class="name cut">${start.label}</span>`
  return html`${
    start === node
      ? html`<div class="forigin">${name}</div>`
      : html`<button class="forigin" data-upstream="${start.id}" data-hover-ids="${start.id}" title="Follow the flow from here">${name}</button>`
  }<p class="fwords">${words}${start !== node && html` · reaches <b>${nodeName(node)}</b>`}</p>${
    others.length > 0 &&
    html`<button id="flowFrom" class="more" aria-expanded="${String(flowFolds.from)}">Also reached from ${others.length} more <span class="chev">›</span></button>`
  }${
    flowFolds.from &&
    others.length > 0 &&
    html`<div class="chips">${others.map(({ id, label }) => html`<button class="tchip" data-upstream="${id}" data-hover-ids="${id}">${label}</button>`)}</div>`
  }`
}

/** Returns the entry points that lead to the selected path, new ones first. Empty if the path begins at one. */
function entriesAbove(analysis: Analysis, lit: ReadonlySet<string>): EntryNode[] {
  const { selectedPath } = pageState
  if (findNode(analysis, selectedPath[0]!)?.type === 'entry') return []
  return [...lit]
    .map((id) => findNode(analysis, id))
    .filter((node) => node?.type === 'entry')
    .filter((entry) => !selectedPath.includes(entry.id))
    .sort((a, b) => Number(b.status === 'added') - Number(a.status === 'added') || compareNames(a.label, b.label))
}
