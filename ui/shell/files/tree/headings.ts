import type { Analysis } from '../../../../common/records/analysis.ts'
import { isOpen, placeBelow } from '../../../core/layers/layers.ts'
import { menuLayer } from '../../../core/layers/menu-layer.ts'
import { draw } from '../../../kit/markup/draw.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { plural } from '../../../kit/pieces/text.ts'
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
let unlisted: Analysis['unlisted']

export const filesMenu = menuLayer('filesMenu', 'filesOptions', drawHeadings)

/** Sets the counter in the heading of the files, and the files that are only counted below them. Null removes both. */
export function setCounter(next: Counter | null, others?: Analysis['unlisted']): void {
  counter = next
  unlisted = others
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
  const rest = byId('unlisted')
  rest.hidden = folded.files || !unlisted
  draw(rest, unlisted ? unlistedHtml(unlisted) : html``)
  if (open) placeBelow(byId('filesMenu'), byId('filesOptions'), { width: 220, align: 'right' })
}

/** For example "1,204 more files in web/dist, coverage". */
function unlistedHtml(counts: Record<string, number>): Html {
  const folders = Object.entries(counts).sort(([, a], [, b]) => b - a)
  const total = folders.reduce((sum, [, count]) => sum + count, 0)
  const text = `${plural(total, 'more file')} in ${folders.map(([folder]) => folder).join(', ')}`
  return html`<span title="${text}. New files in folders for build output aren't listed, unless git tracks others there.">${text}</span>`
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
