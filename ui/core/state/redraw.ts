import { aidsState } from './aids-state.ts'

export type View =
  | 'walk'
  | 'strip'
  | 'toolbar'
  | 'map'
  | 'browser'
  | 'pane'
  | 'layout'
  | 'marks'
  | 'tree'
  | 'sidebar'
  | 'header'
  | 'place'
  | 'list'
  | 'badge'
  | 'project'
  | 'codebase'
  | 'setup'
  | 'aisheet'
  | 'settings'

const views = new Map<View, () => void>()

/** Says how a part of the page is drawn from the page's state. */
export function setView(name: View, run: () => void): void {
  views.set(name, run)
}

/** Draws a part of the page at once. One that no room has set draws nothing. */
export function redraw(name: View): void {
  views.get(name)?.()
}

/** Draws everything that shows the open change. */
export function renderAll(): void {
  const { mainView } = aidsState
  const order: View[] = ['walk', 'strip', 'toolbar', mainView, 'pane', 'tree', 'sidebar', 'header', 'place']
  order.forEach(redraw)
}

/** Draws the pane anew, which stays scrolled as it is. */
export const redrawPane = (): void => keepScroll(() => redraw('pane'))

/** Runs a drawing of the pane and puts its scroll and that of its diff back. */
export function keepScroll(run: () => void): void {
  const scrolled = () => [document.getElementById('pane'), document.querySelector('#pane .diff[data-diff]')]
  const tops = scrolled().map((el) => el?.scrollTop ?? 0)
  run()
  for (const [at, el] of scrolled().entries()) if (el) el.scrollTop = tops[at]!
}
