import { type Html, html } from '../../kit/markup/html.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import type { PaletteItem, PaletteScope } from './item.ts'
import type { Match } from './ranking.ts'

export interface PaletteBox {
  scope: PaletteScope
  text: string
  groups: readonly { label?: string; matches: readonly Match[] }[]
  /** The index of the selected row, counted across all groups. */
  at: number
}

const SCOPE_LABELS: Record<PaletteScope, string> = {
  all: 'All',
  change: 'Changes',
  file: 'Files',
  symbol: 'Symbols',
  command: 'Commands',
}

/** The results of a search, for the texts of the field and of an empty list. */
const SCOPE_WORDS: Record<PaletteScope, string> = {
  all: 'changes, files, routes, effects and tables, or type > for commands',
  change: 'changes',
  file: 'files',
  symbol: 'routes, effects and tables',
  command: 'commands',
}

export function boxView({ scope, text, groups, at }: PaletteBox): Html {
  const label = SCOPE_LABELS[scope]
  const isAll = scope === 'all'
  const items = groups.flatMap((group) => group.matches.map((match) => match.item))
  let row = 0
  const rows = groups.map(({ label, matches }) => [
    label !== undefined && html`<h4 role="presentation">${label}</h4>`,
    matches.map((match) => rowHtml(match, row, row++ === at)),
  ])
  return html`<div role="dialog" aria-modal="true" aria-label="Command palette">
    <div class="pq">${!isAll && html`<span class="pscope">${label}</span>`}<input id="paletteInput" role="combobox" aria-controls="paletteList" aria-expanded="true" aria-autocomplete="list" aria-activedescendant="${items.length > 0 && rowId(at)}" aria-label="Search" value="${text}" placeholder="Search ${SCOPE_WORDS[scope]}" autocomplete="off" spellcheck="false"></div>
    <div id="paletteList" role="listbox" aria-label="Results">${
      items.length > 0 ? rows : html`<p class="hint">No matches${!isAll && ` in ${SCOPE_WORDS[scope]}`}.</p>`
    }</div>
    <div class="pfoot"><span>${keysHtml('↵')} open</span>${
      items[at]?.hasAlt && html`<span>${keysHtml('⌘↵')} open in editor</span>`
    }<span>${keysHtml('tab')} scope</span><span>${keysHtml('esc')}</span></div>
  </div>`
}

const rowId = (at: number) => `paletteRow${at}`

function rowHtml({ item, hits }: Match, at: number, on: boolean): Html {
  const { glyph, primary, secondary, dim } = item
  return html`<div id="${rowId(at)}" class="prow${on && ' on'}${dim && ' dim'}" role="option" aria-selected="${String(on)}" data-row="${at}">${
    typeof glyph === 'string' ? html`<span class="pglyph">${glyph}</span>` : glyph
  }<span class="cut">${markedText(primary, hits)}${secondary && html`<small> ${secondary}</small>`}</span>${endHtml(item)}</div>`
}

function endHtml({ key, word }: PaletteItem): Html | undefined {
  if (key) return keysHtml(key)
  return word ? html`<small class="pword">${word}</small>` : undefined
}

/** Draws a text with the characters at `hits` in bold. */
function markedText(text: string, hits: readonly number[]): Html {
  const pieces: (Html | string)[] = []
  let done = 0
  for (let at = 0; at < hits.length; at++) {
    const from = hits[at]!
    while (hits[at + 1] === hits[at]! + 1) at++
    const to = hits[at]! + 1
    pieces.push(text.slice(done, from), html`<b>${text.slice(from, to)}</b>`)
    done = to
  }
  return html`${pieces}${text.slice(done)}`
}
