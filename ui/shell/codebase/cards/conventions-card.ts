import type { Atlas, Convention, ConventionVariant } from '../../../../common/records/atlas.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { fileName, grouped, plural } from '../../../kit/pieces/text.ts'
import { cardHtml, foldHtml, placeAt, placeHtml } from './card.ts'
import { byName, isFound, markedName, type Query } from './search.ts'
import { overview } from './state.ts'

export function conventionsCard({ conventions }: Atlas, query: Query): Html {
  const found = conventions.filter(({ label, variants }) =>
    isFound(query, label, ...variants.map((variant) => variant.label)),
  )
  const rows = byName(query, found, ({ label }) => label).map((convention) => conventionRowHtml(convention, query))
  return cardHtml('conventions', 'Conventions', rows, {
    count: grouped(conventions.length),
    empty: 'No recognizable conventions yet.',
  })
}

function conventionRowHtml(convention: Convention, query: Query): Html {
  const { id, label, established, total, variants, rules } = convention
  const key = `conv:${id}`
  const open = overview.openRows.has(key)
  const [first] = variants
  const usual = established ?? first?.label
  const count = first?.count ?? 0
  const share = Math.round((100 * count) / (total || 1))
  const [rule] = rules
  return html`${foldHtml(
    key,
    open,
    html`<span class="cut" title="${label}">${markedName(query, label)}</span><b class="cut" title="${usual}">${usual}</b><i class="share" data-tip="${share}% of ${grouped(total)}"><i style="width:${share}%"></i></i><small>×${grouped(count)}</small>`,
  )}${open && variants.map(variantHtml)}${
    open &&
    rule &&
    html`<div class="cbsub"><span>Rule</span>${placeHtml(placeAt(rule), `${fileName(rule.file)}:${rule.line}`)}</div>`
  }`
}

function variantHtml({ label, count, files, examples }: ConventionVariant): Html {
  return html`<div class="cbsub"><span>${label}</span><small>×${grouped(count)} in ${plural(files, 'file')}</small>${examples
    .slice(0, 3)
    .map((example) => placeHtml(example, example.split('/').slice(-2).join('/'), { title: example }))}</div>`
}
