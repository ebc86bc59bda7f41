import type { Atlas, AtlasTable, TableUse } from '../../../../common/records/atlas.ts'
import { codebaseState } from '../../../core/state/state.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { fileName, grouped } from '../../../kit/pieces/text.ts'
import { cardHtml, placeAt } from './card.ts'
import { byName, isFound, markedName, type Query } from './search.ts'
import { overview } from './state.ts'
import { sortTables, type TableKey } from './table-order.ts'

const HEADS: [TableKey, string][] = [
  ['name', 'Table'],
  ['writers', 'Written by'],
  ['readers', 'Read by'],
  ['source', 'Defined in'],
]
const WRITERS_TOLD = 8

export function tablesCard({ tables }: Atlas, query: Query): Html {
  const found = tables.filter(({ name, writers }) => isFound(query, name, ...writers.map(({ file }) => file)))
  const rows = byName(query, sortTables(found, overview.tableSort), ({ name }) => name)
  return cardHtml(
    'tables',
    'Tables',
    rows.map((table) => tableRow(table, query)),
    { wide: true, count: grouped(tables.length), empty: 'No tables found.', head: headHtml() },
  )
}

function headHtml(): Html {
  const { key: active, dir } = overview.tableSort
  return html`<div class="cbtable heads">${HEADS.map(([key, label]) => {
    const on = key === active
    return html`<button data-sort="${key}" class="${on && 'on'}" aria-pressed="${String(on)}">${label}${on && (dir === 1 ? ' ↑' : ' ↓')}</button>`
  })}</div>`
}

function tableRow({ name, writers, readers, sources }: AtlasTable, query: Query): Html {
  const via = isFound(query, name) ? undefined : writers.find(({ file }) => isFound(query, file))
  const flash = codebaseState.atlasFocus === name
  return html`<button id="tbl-${name}" class="cbtable${flash && ' flash'}" data-table="${name}"><span class="cut"><code>${markedName(query, name)}</code>${
    via && html` <small>via ${fileName(via.file)}</small>`
  }</span><span class="cut" data-tip="${writersTip(writers)}">${grouped(writers.length)} <small>${verbsOf(writers)}</small></span><span>${grouped(readers.length)}</span><small class="cut">${
    sources[0] && fileName(sources[0].file)
  }</small></button>`
}

function writersTip(writers: readonly TableUse[]): string {
  return writers.slice(0, WRITERS_TOLD).map(placeAt).join('\n') || 'Nothing in the code writes it'
}

function verbsOf(uses: readonly TableUse[]): string {
  return [...new Set(uses.flatMap((use) => use.verbs))].join(' ')
}
