import { engineUrl } from '../../../common/engine-api.ts'
import type { AtlasTable, TableUse } from '../../../common/records/atlas.ts'
import { currentRepo } from '../../core/change/changes.ts'
import { getJson } from '../../core/engine/requests.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import { pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byIdOrNew } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { grouped } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { lineCount, renderTokens, tokenizeLine } from '../../text/highlight.ts'
import { highlightLanguage } from '../../text/languages.ts'
import { placeAt, placeHtml } from './cards/card.ts'

const USES_SHOWN = 30
const AROUND = 15
const PROSE = /\.(md|mdc|txt)$/i

const layer: Layer = {
  el: () => document.getElementById('cbsheet'),
  modal: true,
  close: () => layer.el()?.remove(),
}

/** The sheet over the Codebase page, with a table or an excerpt of a file. */
export function startSheet(): void {
  on('click', '#cbsheet', (veil, { target }) => (target === veil ? closeLayer(layer) : 'pass'))
  on('click', '#cbsheetClose', () => closeLayer(layer))
  on('click', ':is(#atlasView, #cbsheet) [data-peek]', (place, { target }) => {
    // The text of a rule may contain links.
    if ((target as Element).closest('a[href]')) return 'pass'
    void peekRepoFile(place.dataset.peek!)
  })
  on('keydown', '#atlasView .cbrule', (rule, event) => {
    if (event.target !== rule || !['Enter', ' '].includes((event as KeyboardEvent).key)) return 'pass'
    event.preventDefault()
    void peekRepoFile(rule.dataset.peek!)
  })
}

function openCodebaseSheet(title: Html | string, body: Html): void {
  closeLayer(layer)
  const el = byIdOrNew('cbsheet', { className: 'sheet' })
  draw(
    el,
    html`<div role="dialog" aria-modal="true" tabindex="-1" aria-labelledby="cbsheetTitle"><div class="cbhead"><h2 id="cbsheetTitle" class="cut">${title}</h2><button id="cbsheetClose" class="ibtn" aria-label="Close">${icons.close}</button></div>${body}</div>`,
  )
  openLayer(layer)
  el.querySelector<HTMLElement>('[role=dialog]')?.focus({ preventScroll: true })
  el.querySelector('.target')?.scrollIntoView({ block: 'center' })
}

export function openTableSheet(name: string): void {
  const table = pageState.atlas?.tables.find((each) => each.name === name)
  if (table) openCodebaseSheet(name, tableHtml(table))
}

function tableHtml({ sources, fields, writers, readers }: AtlasTable): Html {
  return html`<div class="cbplaces">
    <h3>Defined in</h3>${sources.map((source) => useHtml(placeAt(source), source.source))}
    ${fields.length > 0 && html`<h3>Columns</h3><p>${fields.join(', ')}</p>`}
    <h3>Written by · ${grouped(writers.length)}</h3>${usesHtml(writers, 'Nothing in the code writes it.')}
    <h3>Read by · ${grouped(readers.length)}</h3>${usesHtml(readers, 'Nothing reads it directly.')}
  </div>`
}

function usesHtml(uses: readonly TableUse[], none: string): Html {
  if (uses.length === 0) return html`<p>${none}</p>`
  return html`${uses.slice(0, USES_SHOWN).map((use) => useHtml(placeAt(use), use.verbs.join(' ')))}`
}

function useHtml(place: string, word: string): Html {
  return placeHtml(place, html`<code class="cut">${place}</code><small>${word}</small>`, {
    cls: 'cbplace',
    title: place,
  })
}

/** Shows the lines around a location: a path, usually followed by ":" and a line number. */
async function peekRepoFile(place: string): Promise<void> {
  const [, path = place, number = '1'] = /^(.*):(\d+)$/.exec(place) ?? []
  const line = Number(number)
  try {
    const { lines } = await getJson(engineUrl('GET /api/repo-source', { repo: currentRepo() ?? '', path }))
    openCodebaseSheet(html`<code>${path}:${line}</code>`, sourceHtml(path, lines, line))
  } catch (error) {
    toast((error as Error).message || "Couldn't open that file")
  }
}

function sourceHtml(path: string, lines: readonly string[], target: number): Html {
  const language = highlightLanguage(path)
  const first = Math.max(1, target - AROUND)
  const last = Math.min(target + AROUND, lineCount(lines))
  const shown: Html[] = []
  let state: ReturnType<typeof tokenizeLine>['st'] = null
  // Start at the first line, since a comment or string may span many lines.
  for (const [at, text] of lines.slice(0, last).entries()) {
    const { toks, st } = tokenizeLine(text, language, state)
    state = st
    const number = at + 1
    if (number < first) continue
    shown.push(
      html`<div class="${number === target && 'target'}"><i>${number}</i><code>${renderTokens(toks)}</code></div>`,
    )
  }
  return html`<div class="cbsource${PROSE.test(path) && ' prose'}">${shown}</div>`
}
