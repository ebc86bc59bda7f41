import { openSetup } from '../../aids/setup/setup-sheet.ts'
import { forgetAtlasPrefetch } from '../../aids/story/store.ts'
import { visibleChanges } from '../../core/change/changes.ts'
import { rescan } from '../../core/engine/rescan.ts'
import { closeLayer, isOpen, openLayer, placeBelow } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { redraw, setView } from '../../core/state/redraw.ts'
import { exportedPage, hasCodebase, listFlags, marks, pageState, projectState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { folderName } from '../../kit/pieces/text.ts'
import { chooseProject, listChanged, openFirstVisible } from '../open/bookkeeping.ts'
import { openChange } from '../open/open-change.ts'
import { loadCurrentView } from '../open/view.ts'
import { shownPath } from './paths.ts'

/** The top row of the sidebar: the project, the menu to change it, and the button for its Codebase page. */
export function startProject(): void {
  setView('project', drawProject)
  on('click', '#projBtn', () => (isOpen(menu) ? closeLayer(menu) : openMenu()))
  on('click', '#codebaseBtn', () => {
    closeLayer(menu)
    openChange('atlas')
  })
  on('click', '#projMenu [data-repo]', ({ dataset }) => {
    closeLayer(menu)
    pickProject(dataset.repo!)
  })
  on('click', '#projMenu [data-do]', ({ dataset }) => {
    closeLayer(menu)
    ACTIONS[dataset.do!]!()
  })
}

const ACTIONS: Record<string, () => void> = {
  add: () => openSetup('project'),
  overview: () => openChange('atlas'),
  rescan: () => void rescan(shownProject()!),
}

export function pickProject(repoPath: string): void {
  if (repoPath === projectState.project) {
    redraw('list')
    return
  }
  chooseProject(repoPath)
  pageState.atlas = null
  forgetAtlasPrefetch()
  if (pageState.openId === 'atlas') void loadCurrentView()
  else if (!visibleChanges().some((change) => change.id === pageState.openId)) {
    openFirstVisible()
    return
  }
  listChanged()
}

function shownProject(): string | undefined {
  const { repoList } = listFlags
  return repoList.includes(projectState.project) ? projectState.project : repoList[0]
}

const menu = menuLayer('projMenu', 'projBtn', drawProject)

function openMenu(): void {
  openLayer(menu)
  const focused = document.activeElement
  if (focused !== document.body && focused?.id !== 'projBtn') return
  const el = byId('projMenu')
  const entry = el.querySelector<HTMLElement>('[aria-checked=true]') ?? el.querySelector('button')
  entry?.focus({ preventScroll: true })
}

function drawProject(): void {
  const open = isOpen(menu)
  draw(
    byId('proj'),
    html`${exportedPage ? savedName() : projectButton()}${hasCodebase && codebaseButton()}${open && menuView()}`,
  )
  if (open) placeBelow(byId('projMenu'), byId('projBtn'), { width: 264, align: 'left' })
}

function savedName(): Html {
  return html`<b class="cut">${pageState.changes[0]?.repo ?? 'Quillo'}</b>`
}

function projectButton(): Html {
  const project = shownProject()
  return html`<button id="projBtn" aria-haspopup="menu" aria-expanded="${String(isOpen(menu))}"><b class="cut">${
    project ? folderName(project) : 'No project'
  }</b>${icons.chevronDown}</button>`
}

function codebaseButton(): Html {
  const waits = marks.profileSuggested
  const on = pageState.openId === 'atlas'
  return html`<button id="codebaseBtn" class="ibtn${on && ' on'}" aria-pressed="${String(on)}" data-tip="Codebase" aria-label="Codebase${
    waits && ', a suggestion is waiting'
  }">${icons.book}${waits && html`<i class="dot need"></i>`}</button>`
}

function menuView(): Html {
  const shown = shownProject()
  return html`<div id="projMenu" class="menu" role="menu" aria-label="Project">
    ${listFlags.repoList.map(
      (
        path,
      ) => html`<button role="menuitemradio" aria-checked="${String(path === shown)}" data-repo="${path}" title="${path}">
        <span class="cut">${folderName(path)}</span>${path === shown && icons.check}<small>${shownPath(path)}</small></button>`,
    )}
    ${shown && html`<hr>`}
    ${!exportedPage && html`<button role="menuitem" data-do="add">Add project…</button>`}
    <button role="menuitem" data-do="overview">Codebase overview</button>
    ${shown && html`<button role="menuitem" data-do="rescan">Rescan codebase</button>`}
  </div>`
}
