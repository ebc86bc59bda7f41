import type { Atlas, StackEntry, StackKind } from '../../../../common/records/atlas.ts'
import { unique } from '../../../core/change/change-words.ts'
import { type Html, html, type Piece } from '../../../kit/markup/html.ts'
import { capitalize, grouped } from '../../../kit/pieces/text.ts'
import { cardHtml } from './card.ts'
import { isFound, type Query } from './search.ts'

const STACK_KIND_ORDER: readonly StackKind[] = [
  'language',
  'framework',
  'api',
  'orm',
  'database',
  'logging',
  'validation',
  'testing',
  'infra',
]

const STACK_KIND_LABELS: Record<StackKind, string> = {
  language: 'Language',
  framework: 'Framework',
  api: 'API',
  orm: 'Data layer',
  database: 'Database',
  cache: 'Cache',
  queue: 'Queues',
  validation: 'Validation',
  ui: 'UI',
  logging: 'Logging',
  http: 'HTTP',
  testing: 'Testing',
  infra: 'Infra',
  ai: 'AI',
  ci: 'CI',
  external: 'Vendors',
  observability: 'Observability',
  storage: 'Storage',
  library: 'Library',
}

/** The project's technologies by kind, and its languages. */
export function stackCard({ stack, languages }: Atlas, query: Query): Html {
  const kinds = unique([...STACK_KIND_ORDER, ...stack.map((entry) => entry.kind)])
  const rows = kinds.flatMap((kind) => {
    return stackRow(
      kind,
      stack.filter((entry) => entry.kind === kind),
      query,
    )
  })
  if (languages.length > 0 && isFound(query, 'language', ...languages.map(({ name }) => name))) {
    const chips = languages.map(
      ({ name, files }) => html`<span class="chip">${name} <small>${grouped(files)}</small></span>`,
    )
    rows.push(rowHtml('Code', chips))
  }
  return cardHtml('stack', 'Stack', rows, { wide: true, count: grouped(stack.length), limit: Number.POSITIVE_INFINITY })
}

function stackRow(kind: StackKind, entries: readonly StackEntry[], query: Query): Html[] {
  const label = STACK_KIND_LABELS[kind] ?? capitalize(kind)
  if (entries.length === 0 || !isFound(query, kind, label, ...entries.map(({ name }) => name))) return []
  return [
    rowHtml(
      label,
      entries.map(({ name, evidence }) => html`<span class="chip" data-tip="${evidence}">${name}</span>`),
    ),
  ]
}

function rowHtml(label: string, chips: Piece): Html {
  return html`<div class="cbstack"><span>${label}</span><div>${chips}</div></div>`
}
