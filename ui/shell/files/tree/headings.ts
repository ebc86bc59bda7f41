import { isOpen, placeBelow } from '../../../core/layers/layers.ts'
import { menuLayer } from '../../../core/layers/menu-layer.ts'
import { draw } from '../../../kit/markup/draw.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { foldedSections } from './side-prefs.ts'
import { flowOrder, showPassThrough } from './tree-prefs.ts'

/** How many files of the open change were viewed. */
export interface Counter {
  files: number
  viewed: number
  /** The folder that contains all files, or an empty string. */
  common: string
}

let counter: Counter | null = null

export const filesMenu = menuLayer('filesMenu', 'filesOptions', drawHeadings)

/** Sets the counter in the heading of the files. Null removes it. */
export function setCounter(next: Counter | null): void {
  counter = next
  drawHeadings()
}

export function drawHeadings(): void {
  const folded = foldedSections()
  const open = isOpen(filesMenu)
  draw(byId('chgHead'), foldHtml('chgFold', 'Changes', folded.changes))
  draw(
    byId('filesHead'),
    html`${foldHtml('filesFold', 'Files', folded.files)}${counter && counterHtml(counter)}<button id="filesOptions" class="ibtn" aria-label="Files options" aria-haspopup="menu" aria-expanded="${String(open)}">${icons.dots}</button>${open && menuHtml()}`,
  )
  if (open) placeBelow(byId('filesMenu'), byId('filesOptions'), { width: 220, align: 'right' })
}

function foldHtml(id: string, title: string, folded: boolean): Html {
  return html`<h2><button id="${id}" class="fold" aria-expanded="${String(!folded)}">${title}${icons.chevronDown}</button></h2>`
}

function counterHtml({ files, viewed, common }: Counter): Html {
  const all = files > 0 && viewed === files
  const under = common && `, all under ${common}`
  return html`<button id="viewedCount" class="${all && 'all'}" data-tip="Next file you haven't viewed" data-key="]" aria-label="${viewed} of ${files} viewed${under}. Next file you haven't viewed">${
    all && '✓ '
  }${viewed} of ${files} viewed</button>`
}

function menuHtml(): Html {
  const choice = (role: string, id: string, label: string, on: boolean) =>
    html`<button role="${role}" data-do="${id}" aria-checked="${String(on)}">${label}${on && icons.check}</button>`
  return html`<div id="filesMenu" class="menu" role="menu" aria-label="Files options">
    <button role="menuitem" data-do="expand">Expand all</button>
    <button role="menuitem" data-do="collapse">Collapse all</button>
    ${choice('menuitemcheckbox', 'pass', 'Show pass-through files', showPassThrough.on)}
    <hr>
    ${choice('menuitemradio', 'tree', 'Sort: tree', !flowOrder.on)}
    ${choice('menuitemradio', 'flow', 'Sort: flow order', flowOrder.on)}
  </div>`
}
