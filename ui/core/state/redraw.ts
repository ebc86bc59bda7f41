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

/** Registers the function that draws a view. */
export function setView(name: View, run: () => void): void {
  views.set(name, run)
}

/** Draws a view immediately. Does nothing if it isn't registered. */
export function redraw(name: View): void {
  views.get(name)?.()
}

/** Draws all views of the open change. */
export function renderAll(): void {
  const { mainView } = aidsState
  const order: View[] = ['walk', 'strip', 'toolbar', mainView, 'pane', 'tree', 'sidebar', 'header', 'place']
  order.forEach(redraw)
}

export const redrawPane = (): void => keepScroll(() => redraw('pane'))

/** Restores the scroll positions of the pane and its diff after `run`. */
export function keepScroll(run: () => void): void {
  const scrolled = () => [document.getElementById('pane'), document.querySelector('#pane .diff[data-diff]')]
  const tops = scrolled().map((el) => el?.scrollTop ?? 0)
  run()
  for (const [at, el] of scrolled().entries()) if (el) el.scrollTop = tops[at]!
}
