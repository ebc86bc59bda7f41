import type { WorkItem } from '../../../common/records/work.ts'
import { openSetup, openWorkPicker } from '../../aids/setup/setup-sheet.ts'
import { changeTitle, currentRepo, inChosenProject } from '../../core/change/changes.ts'
import { closeLayer, isOpen, placeAbove, toggleLayer } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { archivedChanges, exportedPage, listFlags, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { menuGroupHtml } from '../../kit/pieces/sections.ts'
import { folderName } from '../../kit/pieces/text.ts'
import { restoreChanges } from '../open/bookkeeping.ts'
import { openChange } from '../open/open-change.ts'
import { fetchMain } from './fetch-main.ts'

const WIDTH = 280

const ACTIONS: Record<string, () => void> = {
  fetch: () => void fetchMain(),
  pick: () => pickWork(false),
  add: () => openSetup('project'),
}

export function startMoreMenu(): void {
  on('click', '#sideMenuBtn', () => toggleLayer(menu))
  on('click', '#sideMenu [data-do]', ({ dataset }) => {
    closeLayer(menu)
    ACTIONS[dataset.do!]!()
  })
  on('click', '#sideMenu [data-open]', ({ dataset }) => {
    closeLayer(menu)
    openChange(dataset.open!)
  })
  on('click', '#sideMenu [data-restore]', ({ dataset }) => restoreChanges([dataset.restore!]))
  on('click', '#olderWork', () => pickWork(true))
}

/** Opens the dialog in which the user selects the project's changes to show. */
function pickWork(fromOlder: boolean): void {
  const repo = currentRepo()
  if (repo) void openWorkPicker(repo, folderName(repo), false, fromOlder)
}

const menu = menuLayer('sideMenu', 'sideMenuBtn', drawMoreMenu)

export function drawMoreMenu(): void {
  const { fetchingMain } = listFlags
  const open = isOpen(menu)
  const archived = archivedWork()
  const live = exportedPage ? 'Fetch main' : 'Fetch main, pick what to show'
  const tip = exportedPage ? 'Archived changes' : `${live}, archived changes`
  const isNeeded = !exportedPage || archived.length > 0
  draw(
    byId('sidemore'),
    html`${
      isNeeded &&
      html`<button id="sideMenuBtn" class="ibtn" aria-haspopup="menu" aria-expanded="${String(open)}" data-tip="${tip}" aria-label="${tip}">${fetchingMain ? dashedRing(true) : icons.dots}</button>${open && menuView(archived)}`
    }`,
  )
  if (isNeeded && open) placeAbove(byId('sideMenu'), byId('sideMenuBtn'), { width: WIDTH, align: 'right' })
}

/** Returns the project's archived changes, the last one archived first. */
function archivedWork() {
  const since = (id: string) => archivedChanges.get(id)!.at
  return pageState.changes
    .filter((change) => archivedChanges.has(change.id) && inChosenProject(change))
    .sort((a, b) => since(b.id) - since(a.id))
}

function menuView(archived: ReturnType<typeof archivedWork>): Html {
  const fetchTip =
    "Fetch the latest main from origin, so every branch is compared with what's merged now. Your branches aren't changed."
  return html`<div id="sideMenu" class="menu" role="menu" aria-label="Changes">
    ${
      !exportedPage &&
      html`<button role="menuitem" data-do="fetch" title="${fetchTip}">Fetch main</button>
    ${!exportedPage && html`<button role="menuitem" data-do="pick">Pick what to show…</button>`}
    ${!exportedPage && html`<button role="menuitem" data-do="add">Add project…</button>`}<hr>`
    }
    ${menuGroupHtml(archived.length > 0 ? `Archived · ${archived.length}` : 'Archived', [
      archived.map(archivedRow),
      archived.length === 0 && html`<p>Nothing archived. Press E on a change in the list to archive it.</p>`,
    ])}
  </div>`
}

function archivedRow(change: WorkItem): Html {
  const title = changeTitle(change)
  return html`<div class="arow"><button role="menuitem" data-open="${change.id}" title="${change.branch}"><span class="cut">${title}</span></button><button role="menuitem" class="link" data-restore="${change.id}" aria-label="Restore ${title}">Restore</button></div>`
}
