import { closeLayer, isOpen, type Layer, openLayer, placeBelow } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { redraw } from '../../core/state/redraw.ts'
import { changedOnly } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { moveFocus } from '../../kit/move-focus.ts'
import { reachesGroups } from '../flow/reaches.ts'
import { selectedNode } from '../model/selection.ts'
import { issuesState } from '../model/state.ts'

/** Searches only the pane's own children, because searching a large diff is slow. */
const inPane = (match: string) => [...byId('pane').children].find((el): el is HTMLElement => el.matches(match)) ?? null
const reachList = () => inPane('.reachpop')
const reachRows = () => [...(reachList()?.querySelectorAll<HTMLElement>('[data-sel]') ?? [])]

/** The ⋯ menu of the selected node. Another selection closes it. */
export const nodeMenu = menuLayer('nodeMenuList', 'nodeMenu', () => redraw('pane'), {
  cascade: true,
  about: () => pageState.selectedPath,
})

const reaches: Layer = {
  el: reachList,
  button: '#pane [data-reach]',
  cascade: true,
  keys: (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key] as 1 | -1 | undefined
    if (!step) return false
    event.preventDefault()
    moveFocus(reachRows(), step, { wrap: true })
    return true
  },
  close: () => {
    issuesState.reachPop = null
    redraw('pane')
  },
}

export function toggleReach(key: string): void {
  issuesState.reachPop = issuesState.reachPop === key ? null : key
  redraw('pane')
  if (!issuesState.reachPop) return
  openLayer(reaches)
  reachRows()[0]?.focus({ preventScroll: true })
}

/** Returns the nodes that a count of the Reaches strip includes. */
export function reachItems(key: string): ReadonlySet<string> {
  const node = selectedNode()
  const counts =
    node && pageState.analysis ? reachesGroups(pageState.analysis, node, { changedOnly: changedOnly.on }) : []
  const groups = counts.find((count) => count.key === key)?.groups ?? []
  return new Set(groups.flatMap((group) => group.items.map((item) => item.id)))
}

export function popoverOpen(): boolean {
  return isOpen(nodeMenu) || issuesState.reachPop !== null
}

export function closePopovers(): void {
  issuesState.reachPop = null
  closeLayer(nodeMenu)
}

/** Positions open popovers below their buttons. Call this after each redraw. */
export function placePopovers(): void {
  const menu = document.getElementById('nodeMenuList')
  const button = document.getElementById('nodeMenu')
  if (menu && button) placeBelow(menu, button, { width: 220, align: 'right' })
  const list = reachList()
  const count = inPane('.reaches')?.querySelector('.on')
  if (list && count) placeBelow(list, count, { width: 288, align: 'left' })
}
