import { groupBy } from '../../../../common/group-by.ts'
import type { AgentRule, Atlas } from '../../../../common/records/atlas.ts'
import { exportedPage } from '../../../core/state/state.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { lineMarkdown } from '../../../review/embeds/agent-text.ts'
import { cardHtml, foldHtml, placeAt } from './card.ts'
import { byName, isFound, markedName, type Query } from './search.ts'
import { overview } from './state.ts'

/** The rules in AGENTS.md and similar files, by file. */
export function rulesCard({ rules, conventions }: Atlas, query: Query): Html {
  const cited = new Set(conventions.flatMap((convention) => convention.rules.map(placeAt)))
  const files = groupBy(rules, ({ file }) => file)
  const found = [...files].filter(([file, own]) => isFound(query, file, ...own.map((rule) => rule.text)))
  const rows = byName(query, found, ([file]) => file).map(([file, own]) => fileHtml(file, own, cited, query))
  return cardHtml('rules', 'Agent rules', rows, {
    count: html`${plural(files.size, 'file')} <small>${plural(rules.length, 'rule')}</small>`,
    empty: 'No AGENTS.md, CLAUDE.md or Cursor rules found. Conventions come from the code alone.',
  })
}

function fileHtml(file: string, rules: readonly AgentRule[], cited: ReadonlySet<string>, query: Query): Html {
  const key = `rules:${file}`
  const open = query !== '' || overview.openRows.has(key)
  const inUse = rules.filter((rule) => cited.has(placeAt(rule))).length
  const shown = open ? rules.filter((rule) => isFound(query, file, rule.text)) : []
  const end = `${plural(rules.length, 'rule')} · ${inUse} in use`
  return html`${foldHtml(key, open, html`<span class="cut" title="${file}">${markedName(query, file)}</span><small>${end}</small>`)}${shown.map(ruleHtml)}`
}

function ruleHtml(rule: AgentRule): Html {
  const live = !exportedPage
  return html`<div class="cbrule" role="${live && 'button'}" tabindex="${live && 0}" data-peek="${live && placeAt(rule)}"><small>${rule.line}</small><span>${lineMarkdown(rule.text)}</span><small class="cut">${rule.section}</small></div>`
}
