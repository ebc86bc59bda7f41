import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { isMac, keysHtml } from '../../kit/pieces/keys.ts'
import { matchingRows } from './key-filter.ts'
import type { KeyGroup, KeyRow } from './key-sheet-groups.ts'

export interface KeySheet {
  /** In display order. */
  groups: readonly KeyGroup[]
  /** The name of the group for what the user is doing. */
  first: string | undefined
  text: string
  /** The index of the group that is scrolled to. */
  at: number
}

export function keySheetView({ groups, first, text, at }: KeySheet): Html {
  const query = text.trim()
  return html`<div role="dialog" aria-modal="true" aria-label="Keyboard shortcuts">
    <header><h2>Keyboard shortcuts</h2><input id="keysFilter" class="field" value="${text}" placeholder="Filter shortcuts" aria-label="Filter shortcuts" autocomplete="off" spellcheck="false"><button id="keysClose" class="ibtn" aria-label="Close">${icons.close}</button></header>
    <div class="keyscols">
      ${!query && html`<nav id="keysSide">${groups.map(({ name }, place) => indexHtml(name, place, place === at))}</nav>`}
      <div id="keysBody" class="${!isMac() && 'spelled'}" tabindex="0" role="group" aria-label="All shortcuts">${query ? matchesHtml(groups, query) : groupsHtml(groups)}</div>
    </div>
    <footer><span>${first ? `Showing keys for: ${first} first` : 'Single-letter keys work when you’re not typing'}</span><span>${keysHtml('⌘/')} or ${keysHtml('?')}</span></footer>
  </div>`
}

function indexHtml(name: string, place: number, on: boolean): Html {
  return html`<button data-keys-group="${place}" class="${on && 'on'}" aria-current="${on && 'true'}"><span>${name}</span><small>${place + 1}</small></button>`
}

function groupsHtml(groups: readonly KeyGroup[]): Html {
  return html`${groups.map(
    ({ name, rows }) => html`<section><h3>${name}</h3>${rows.map((row) => rowHtml(row))}</section>`,
  )}<p class="hint">Line styles · see Legend in the map toolbar</p>`
}

function matchesHtml(groups: readonly KeyGroup[], query: string): Html {
  const matches = matchingRows(groups, query)
  if (matches.length > 0) return html`<section>${matches.map(({ group, row }) => rowHtml(row, group))}</section>`
  return html`<div class="nokeys"><b>No shortcut matches “${query}”</b><p>Try a word like “file” or a key like “cmd”</p><button id="keysCommands" class="link">Search commands instead ${keysHtml('⌘K')}</button></div>`
}

function rowHtml([keys, label, context]: KeyRow, group?: string): Html {
  const title = context ? `${label} · ${context.replace(/[[\]]/g, '')}` : label
  return html`<div class="keyrow" title="${title}"><span class="chord">${keysHtml(keys)}</span><span class="cut">${
    group && html`<small class="of">${group}</small>`
  }${label}${context && html`<small> · ${contextHtml(context)}</small>`}</span></div>`
}

/** Draws a text such as "then [⇧J] for more", with the part in brackets as a key. */
function contextHtml(context: string): Html {
  return html`${context.split(/\[(.+?)\]/).map((part, at) => (at % 2 ? keysHtml(part) : part))}`
}
