import { exportedPage } from '../../../core/state/state.ts'
import { type Html, html, type Piece } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { grouped } from '../../../kit/pieces/text.ts'
import type { Query } from './search.ts'
import { overview } from './state.ts'

const SHOWN = 8

interface CardOptions {
  wide?: boolean
  /** Stands behind the title while nothing is looked for. */
  count?: Piece
  /** What a card without rows says. */
  empty?: string
  /** How many rows are shown at first. */
  limit?: number
  /** Stands over the rows. */
  head?: Html
}

/** What the find box looks for. */
export function currentQuery(): Query {
  return overview.codebaseQuery.trim().toLowerCase()
}

/** A card of the page with its rows; nothing when something is looked for that it doesn't have. */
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

/** The head of a row that unfolds. */
export function foldHtml(key: string, open: boolean, content: Piece): Html {
  return html`<button class="cbrow" data-unfold="${key}" aria-expanded="${String(open)}">${icons.chevronRight}${content}</button>`
}

/** A place that opens as some lines of its file. A saved page has no files to open. */
export function placeHtml(place: string, content: Piece, look: { cls?: string; title?: string } = {}): Html {
  const { cls = 'link', title } = look
  return exportedPage
    ? html`<span class="${cls !== 'link' && cls}" title="${title}">${content}</span>`
    : html`<button class="${cls}" data-peek="${place}" title="${title}">${content}</button>`
}

/** Names a place for `placeHtml`. */
export function placeAt({ file, line }: { file: string; line: number }): string {
  return `${file}:${line}`
}
