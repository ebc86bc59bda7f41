import { changeOpen } from '../../core/change/changes.ts'
import { closeLayer, isOpen, type Layer, openLayer, toggleLayer } from '../../core/layers/layers.ts'
import { redraw, setView } from '../../core/state/redraw.ts'
import { wideMode } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { toggleWide } from '../../review/map/wide.ts'
import { drawer, placeDrawer } from '../../review/pane/drawer.ts'
import { withHead, withNav, withSide } from './gutter-moves.ts'
import { sayPlace, wireGutter } from './gutters.ts'
import { placeMarks, scheduleMarks, startMarks } from './marks.ts'
import { type LayoutPrefs, layoutPrefs, readLayoutPrefs, saveLayoutPrefs } from './prefs.ts'
import { isDrawer, isOverlay, sizesIn } from './sizes.ts'

/** The sizes of the page's regions, and the gutters that change them. */
export function startLayout(): void {
  readLayoutPrefs()
  setView('layout', applyLayout)
  setView('marks', scheduleMarks)

  startMarks()
  startGutters()
  draw(byId('sideBtn'), html`${icons.sidebar}`)
  on('click', '#sideBtn', toggleSidebar)
  addEventListener('click', closeOverlayBy, true)
  addEventListener('resize', () => {
    applyLayout()
    if (changeOpen()) redraw('toolbar')
  })
  applyLayout()
}

/** Shows or hides the sidebar. In a narrow window, it slides over the page. */
export function toggleSidebar(): void {
  if (isOverlay(innerWidth)) {
    toggleLayer(sidebar)
    return
  }
  setLayout({ navCollapsed: !layoutPrefs.navCollapsed })
  saveLayoutPrefs()
}

export function togglePanel(): void {
  setLayout({ sideCollapsed: !layoutPrefs.sideCollapsed })
  saveLayoutPrefs()
  if (pageState.analysis) redraw('map')
}

/** Makes a region visible before a key or button leads into it. */
export function reveal(region: 'sidebar' | 'panel'): void {
  const { navCollapsed, sideCollapsed } = layoutPrefs
  if (region === 'sidebar') {
    if (wideMode.on) toggleWide()
    if (isOverlay(innerWidth)) openLayer(sidebar)
    else if (navCollapsed) toggleSidebar()
  } else if (isDrawer(innerWidth)) openLayer(drawer)
  else if (sideCollapsed) togglePanel()
}

const sizesNow = () => sizesIn(innerWidth, layoutPrefs, document.body.classList.contains('wide'))

export function applyLayout(): void {
  const body = document.body.classList
  const { overlay, drawer, nav, side, mapGone } = sizesNow()
  const shell = document.querySelector<HTMLElement>('.shell')!
  shell.style.setProperty('--nav-w', `${nav}px`)
  shell.style.setProperty('--side-w', `${side}px`)
  shell.classList.toggle('nav-collapsed', !overlay && nav === 0)
  shell.classList.toggle('head-collapsed', Boolean(layoutPrefs.headCollapsed))
  const review = byId('reviewView').classList
  review.toggle('side-collapsed', !drawer && side === 0)
  review.toggle('map-gone', mapGone)
  body.toggle('nav-overlay', overlay)
  body.toggle('nav-overlay-open', overlay && isOpen(sidebar))
  body.toggle('panel-drawer', drawer)
  placeDrawer()
  byId('sideBtn').hidden = !overlay || body.contains('wide')
  sayPlace(byId('navGutter'), nav / innerWidth)
  sayPlace(byId('sideGutter'), 1 - side / innerWidth)
  sayPlace(byId('headGutter'), layoutPrefs.headCollapsed ? 0 : 1)
  placeMarks()
}

function setLayout(prefs: LayoutPrefs): void {
  Object.assign(layoutPrefs, prefs)
  applyLayout()
}

function startGutters(): void {
  const save = saveLayoutPrefs
  wireGutter(byId('navGutter'), 'x', {
    move: ({ clientX }) => setLayout(withNav(layoutPrefs, clientX - 2, innerWidth)),
    reset: () => setLayout({ navCollapsed: undefined, nav: undefined }),
    step: (by) => setLayout(withNav(layoutPrefs, sizesNow().nav + by, innerWidth)),
    save,
  })
  wireGutter(byId('sideGutter'), 'x', {
    move: ({ clientX }) => setLayout(withSide(layoutPrefs, innerWidth - clientX - 3, innerWidth)),
    reset: () => setLayout({ sideCollapsed: undefined, side: undefined }),
    step: (by) => setLayout(withSide(layoutPrefs, sizesNow().side - by, innerWidth)),
    save,
  })
  const top = () => document.querySelector('header')!.getBoundingClientRect().top
  wireGutter(byId('headGutter'), 'y', {
    move: ({ clientY }) => setLayout(withHead(layoutPrefs, clientY - top())),
    reset: () => setLayout({ headCollapsed: undefined, head: undefined }),
    step: (by) => setLayout({ headCollapsed: by < 0 || undefined, head: undefined }),
    save,
  })
}

/** Uncovers the page in a narrow window. Call this when a key opens something from the sidebar. */
export const leaveSidebar = (): void => closeLayer(sidebar)

/** The sidebar of a narrow window, while it covers the page. */
const sidebar: Layer = {
  el: () => document.querySelector('.nav-overlay .side'),
  button: '#sideBtn',
  draw: applyLayout,
  close(why) {
    if (why === 'escape') byId('sideBtn').focus()
  },
}

/** Clicking one of these opens something below the sidebar, so the sidebar closes. */
const PICKED = '#sessions [data-s], #ftree [data-tfile]'

/** Runs before the click's own handlers, which may replace the clicked element. */
function closeOverlayBy(event: Event): void {
  if (!isOpen(sidebar)) return
  const path = event.composedPath().filter((at) => at instanceof Element)
  const isIn = (match: string) => path.some((el) => el.matches(match))
  if (isIn('#sideBtn') || (isIn('.side') && !isIn(PICKED))) return
  closeLayer(sidebar)
}
