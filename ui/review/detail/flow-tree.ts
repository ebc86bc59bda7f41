import type { MapEdge, MapNode } from '../../../common/records/map.ts'
import { unique } from '../../core/change/change-words.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { plural } from '../../kit/pieces/text.ts'
import { edgeKind } from '../../kit/pieces/vocabulary.ts'
import { nodeGlyph } from '../parts/routes.ts'
import { joinIds } from '../parts/values.ts'
import { issueFlag } from './flow-groups.ts'
import type { FlowSteps, NextStep } from './flow-steps.ts'

const MOST_ROWS = 800
/** With more nodes, only the first level is open at first. */
const MANY_NODES = 60
const LABELS_SHOWN = 2

/** `size` is the number of nodes. */
export function renderFlowTree(start: MapNode, steps: FlowSteps, size: number): Html {
  const { flowTreeOpen, treeAll } = reviewState
  const openDepth = size > MANY_NODES ? 1 : 2
  const isOpen = (key: string, depth: number) => flowTreeOpen.get(key) ?? treeAll ?? depth < openDepth
  let rows = 0
  const branches = (from: MapNode, way: readonly string[]): Html[] =>
    steps.next(from.id).flatMap((step) => (rows > MOST_ROWS ? [] : branch(step, way)))
  const branch = (step: NextStep, before: readonly string[]): Html | [] => {
    rows++
    if (rows > MOST_ROWS) return []
    const { node } = step
    const way = [...before, node.id]
    // Stop at a node that is already on this branch: the flow has a cycle.
    const isRound = node === start || before.includes(node.id)
    const count = isRound ? 0 : steps.next(node.id).length
    const key = joinIds(way)
    const row = rowHtml(step, key, count, node.type === 'sink' ? 0 : steps.effectsBelow(node.id).length)
    if (count === 0) return html`<div class="step"><i class="caret"></i>${row}</div>`
    const open = isOpen(key, before.length)
    const caret = html`<button class="caret" aria-expanded="${String(open)}" aria-label="Next steps of ${node.label}"><span class="chev">›</span></button>`
    return html`<div class="step" data-branch="${key}">${caret}${row}</div>${
      open && html`<div class="kids">${branches(node, way)}</div>`
    }`
  }
  const tree = branches(start, [])
  return html`<div class="treebar"><button class="link" data-tree="open">Expand all</button><button class="link" data-tree="close">Collapse</button></div><div class="tree flowtree">${tree}</div>${
    rows > MOST_ROWS && html`<p class="empty">Tree truncated. Follow a branch to see the rest.</p>`
  }`
}

function rowHtml({ node, edges }: NextStep, chain: string, next: number, effects: number): Html {
  const name = node.type === 'sink' ? node.label : node.file
  return html`${nodeGlyph(node)}<button class="name cut" data-chain="${chain}" data-hover="${chain}" title="${name} — click to follow">${node.label}</button>${issueFlag(node)}${pillsHtml(edges)}${
    effects > 0 &&
    html`<span class="end" title="${plural(next, 'next step')}, ${plural(effects, 'effect')} below">${plural(effects, 'effect')}</span>`
  }`
}

/** Labels of the edges to a node, except for calls. */
function pillsHtml(edges: readonly MapEdge[]): Html {
  const labeled = edges.filter(({ kind, label }) => kind !== 'call' && label)
  const labels = unique(labeled.map((edge) => edge.label!))
  const rest = labels.slice(LABELS_SHOWN)
  const kindOf = (label: string) => edgeKind(labeled.find((edge) => edge.label === label)!.kind)
  return html`${labels.slice(0, LABELS_SHOWN).map((label) => html`<span class="epill ${kindOf(label)}">${label}</span>`)}${
    rest.length > 0 && html`<span class="epill" title="${rest.join(', ')}">+${rest.length}</span>`
  }`
}

export function setBranchOpen(key: string, open: boolean): void {
  reviewState.flowTreeOpen.set(key, open)
}

export function openWholeTree(open: boolean): void {
  reviewState.flowTreeOpen.clear()
  reviewState.treeAll = open
}
