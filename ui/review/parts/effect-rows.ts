import { type Html, html } from '../../kit/markup/html.ts'
import { kindGlyph } from '../../kit/pieces/icons.ts'
import { compareNames, fileName, plural } from '../../kit/pieces/text.ts'
import type { OtherEffect, TableRead, TableWrite } from '../flow/data-effects.ts'

const GROUPS = { new: 'New', changed: 'Changed', gone: 'No longer' }

/** Renders the tables that a change writes. Those in `expanded` also show the places in the code. */
export function tableGroupsHtml(writes: readonly TableWrite[], expanded: ReadonlySet<string>): Html {
  return html`${Object.entries(GROUPS).map(([group, title]) => {
    const tables = writes.filter((write) => write.group === group).sort((a, b) => compareNames(a.table, b.table))
    return (
      tables.length > 0 && html`<h4>${title}</h4>${tables.map((write) => tableRow(write, expanded.has(write.table)))}`
    )
  })}`
}

function tableRow({ id, table, parts, locs }: TableWrite, open: boolean): Html {
  const files = new Set(locs.map((loc) => loc.file)).size
  return html`<div class="wrow2"><button class="erow" data-sel="${id}" data-hover-ids="${id}">${kindGlyph('table')}<span class="name cut">${table}</span><span class="parts cut">${writePartsHtml(parts)}</span></button>${
    files > 0 &&
    html`<button class="count" data-wfiles="${table}" aria-expanded="${String(open)}">${plural(files, 'file')}</button>`
  }</div>${open && html`<div class="places">${locs.map(placeHtml)}</div>`}`
}

const TONES = { p: 'plus', m: 'minus', '': '' }

export function writePartsHtml(parts: TableWrite['parts']): Html {
  return html`${parts.map(({ text, tone, tip }, at) => html`${at > 0 && ' · '}<span class="${TONES[tone]}" data-tip="${tip}">${text}</span>`)}`
}

function placeHtml({ file, line, isRemoved }: TableWrite['locs'][number]): Html {
  return html`<button class="loc" data-file="${file}" data-line="${line}" data-removed="${isRemoved && ''}" title="${file}">${fileName(file)}:${line}</button>`
}

/** The tables that a change only reads, collapsed to one line. */
export function readsToggleHtml({ tables, open }: { tables: readonly TableRead[]; open: boolean }): Html {
  const gone = tables.filter((table) => table.gone).length
  return html`<button id="readsToggle" class="hrow" aria-expanded="${String(open)}"><span>Reads ${plural(tables.length, 'table')}</span><span class="end">${gone > 0 && `${gone} no longer `}<span class="chev">›</span></span></button>${
    open &&
    html`<div class="chips">${tables.map(
      ({ id, name, gone }) =>
        html`<button class="tchip${gone && ' gone'}" data-sel="${id}" data-hover-ids="${id}">${name}</button>`,
    )}</div>`
  }`
}

export function otherEffectRowHtml({ id, name, verb, by }: OtherEffect): Html {
  return html`<button class="erow" data-sel="${id}" data-hover-ids="${id}"><span class="dia">◇</span><span class="name cut">${name}</span><span class="parts cut">${verb} by ${by}</span></button>`
}
