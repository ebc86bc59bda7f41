import { exportedPage } from '../../../core/state/state.ts'
import { type Html, html, type Piece } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { grouped } from '../../../kit/pieces/text.ts'
import type { Query } from './search.ts'
import { overview } from './state.ts'

const SHOWN = 8

interface CardOptions {
  wide?: boolean
  /** Shown after the title unless the user is searching. */
  count?: Piece
  /** The text of a card without rows. */
  empty?: string
  /** The number of rows shown at first. */
  limit?: number
  /** Shown above the rows. */
  head?: Html
}

export function currentQuery(): Query {
  return overview.codebaseQuery.trim().toLowerCase()
}

/** Returns a card with its rows, or nothing if a search has no match in it. */
export function cardHtml(key: string, title: string, rows: readonly Html[], options: CardOptions = {}): Html {
  const { wide, count, empty, limit = SHOWN, head } = options
  const query = currentQuery()
  if (query && rows.length === 0) return html``
  const shown = query || overview.shownAll.has(key) ? rows : rows.slice(0, limit)
  const found = `${grouped(rows.length)} ${rows.length === 1 ? 'match' : 'matches'}`
  return html`<section class="cbcard${wide && ' wide'}" data-cb="${key}" tabindex="-1" aria-label="${title}">
    <div class="cbhead"><h2>${title}</h2><span class="n">${query ? found : count}</span>${
      shown.length < rows.length &&
      html`<button class="link" data-show-all="${key}">Show all ${grouped(rows.length)}</button>`
    }</div>
    ${rows.length > 0 ? [head, shown] : empty && html`<p class="hint">${empty}</p>`}</section>`
}

/** The header of a row that can be expanded. */
export function foldHtml(key: string, open: boolean, content: Piece): Html {
  return html`<button class="cbrow" data-unfold="${key}" aria-expanded="${String(open)}">${icons.chevronRight}${content}</button>`
}

/** A link that shows the lines around a location. In an exported page it is only text, since there are no files. */
export function placeHtml(place: string, content: Piece, look: { cls?: string; title?: string } = {}): Html {
  const { cls = 'link', title } = look
  return exportedPage
    ? html`<span class="${cls !== 'link' && cls}" title="${title}">${content}</span>`
    : html`<button class="${cls}" data-peek="${place}" title="${title}">${content}</button>`
}

/** Formats a location for `placeHtml`. */
export function placeAt({ file, line }: { file: string; line: number }): string {
  return `${file}:${line}`
}
