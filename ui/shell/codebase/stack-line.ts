import type { StackKind } from '../../../common/records/atlas.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { DOT_SEP } from '../../kit/pieces/sections.ts'

const KINDS = new Set<StackKind>(['framework', 'api', 'orm', 'database', 'logging', 'validation'])
const SHOWN = 6

/** The project's main technologies in one line, for the header. Empty without an atlas. */
export function stackLineHtml(): Html {
  const { atlas } = pageState
  if (!atlas) return html``
  const languages = atlas.languages.slice(0, 2)
  const names = [...languages, ...atlas.stack.filter(({ kind }) => KINDS.has(kind))].map(({ name }) => name)
  const rest = names.length - SHOWN
  const parts = names.slice(0, SHOWN).map((name) => html`<span>${name}</span>`)
  if (rest > 0) parts.push(html`<button id="stackMore" class="link" aria-label="${rest} more">+${rest}</button>`)
  return html`${parts.map((part, at) => [at > 0 && DOT_SEP, part])}`
}
