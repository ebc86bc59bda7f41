import type { Atlas, GraphqlField } from '../../../../common/records/atlas.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { fileName, grouped, targetName } from '../../../kit/pieces/text.ts'
import { cardHtml, placeAt, placeHtml } from './card.ts'
import { byName, isFound, markedName, type Query } from './search.ts'

/** The queries, mutations and subscriptions of the GraphQL schema. Most projects have none. */
export function apiCard({ graphql }: Atlas, query: Query): Html {
  const { queries, mutations, subscriptions } = graphql
  const as = (fields: readonly GraphqlField[], root: string) => fields.map((field) => ({ ...field, root }))
  const fields = [...as(queries, 'query'), ...as(mutations, 'mutation'), ...as(subscriptions, 'subscription')]
  if (fields.length === 0) return html``
  const found = fields.filter(({ name }) => isFound(query, name))
  const rows = byName(query, found, ({ name }) => name).map((field) => {
    const { root, name, file } = field
    const content = html`<i class="root" role="img" aria-label="${root}">${root.charAt(0).toUpperCase()}</i><code class="cut">${markedName(query, name)}</code>`
    return placeHtml(placeAt(field), content, { cls: 'cbrow', title: file })
  })
  return cardHtml('api', 'API surface', rows, { count: grouped(fields.length) })
}

const ICONS: Record<string, Html> = { external: icons.globe, event: icons.zap }

/** Side effects other than on tables: external services, events and others. */
export function effectsCard({ effects }: Atlas, query: Query): Html {
  const found = effects.filter(({ target, files }) => isFound(query, target, ...files))
  const rows = byName(query, found, ({ target }) => targetName(target)).map(
    ({ target, kind, files }) =>
      html`<div class="cbrow">${ICONS[kind] ?? icons.file}<span class="cut">${markedName(query, targetName(target))}</span><small class="cut" title="${files.join('\n')}">${files.map(fileName).join(', ')}</small></div>`,
  )
  return cardHtml('effects', 'Other side effects', rows, { count: grouped(effects.length), empty: 'None found.' })
}
