import { type Html, html, type Piece } from '../markup/html.ts'
import { icons, productMark } from './icons.ts'
import { type LineCounts, lineCounts } from './text.ts'

export function panelSectionHtml(title: string, body: Html, count?: string | number, className?: string): Html {
  return html`<section class="psec${className && ` ${className}`}"><h3 class="eyebrow"><span>${title}</span>${
    count !== undefined && html`<span class="n">${count}</span>`
  }</h3>${body}</section>`
}

/** A row of a grid, with a single cell. */
export function gridRowHtml(content: Html): Html {
  return html`<div role="row"><div role="gridcell">${content}</div></div>`
}

/** Entries of a menu or list box under a heading. */
export function menuGroupHtml(title: string, entries: Piece): Html {
  return html`<div role="group" aria-label="${title}"><h4 role="presentation">${title}</h4>${entries}</div>`
}

/** Separates facts on one line. */
export const DOT_SEP = html`<i class="sep" aria-hidden="true">·</i>`

export function statusDotHtml(dot: string): Html {
  return dot === 'load' ? productMark(8, 'mini') : html`<i class="dot ${dot}"></i>`
}

/** The numbers of added and removed lines in color, without zeros. */
export function lineCountsHtml({ added, removed }: LineCounts): Html {
  const [plus, minus] = [lineCounts({ added }), lineCounts({ removed })]
  return html`${plus && html`<span class="plus">${plus}</span>`}${plus && minus && ' '}${minus && html`<span class="minus">${minus}</span>`}`
}

/** The beginning of a status text. The tooltip has the whole text. */
export function statusPillHtml(dot: string, text: string): Html {
  return html`<span class="spill ${dot}" title="${text}">${statusDotHtml(dot)}${text.split(' · ')[0]}</span>`
}

/** A button that loads the project's other changes; empty if there are none. */
export function loadMoreHtml(count: number): Html {
  if (count === 0) return html``
  const tip = 'Quillo loads each project’s 5 most recent changes. Pick older ones to load them too.'
  return html`<button id="olderWork" data-tip="${tip}">Load more · ${count}${icons.plus}</button>`
}
