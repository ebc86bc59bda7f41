import type { MapNode } from '../../../common/records/map.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons, kindGlyph } from '../../kit/pieces/icons.ts'
import { type NodeKind, nodeKind } from '../../kit/pieces/vocabulary.ts'

export function nodeGlyph(node: MapNode): Html {
  return kindGlyph(nodeKind(node))
}

/** A file in the reading order. */
export interface RouteStop {
  path: string
  name: string
  /** The kind of file, in a word. */
  kind: string
  second: string
  done: boolean
  glyph?: NodeKind
  /** Opens the file's diff with a new selection, while a click on its box may extend the selected path. */
  open?: 'diff'
}

export function routeStopHtml({ path, name, kind, second, done, glyph = 'file', open }: RouteStop): Html {
  const mark = done
    ? html`<span class="seen" role="img" aria-label="Viewed">${icons.check}</span>`
    : html`<span class="seen" role="img" aria-label="Not viewed yet"></span>`
  const id = `file:${path}`
  return html`<button class="stop hrow${done && ' done'}" data-sel="${!open && id}" data-cfile="${open && path}" data-hover-ids="${id}" title="${path}">${kindGlyph(glyph)}<span class="name cut" data-full="${name}">${name}</span><span class="kind">${kind}</span>${mark}${second && html`<small class="cut">${second}</small>`}</button>`
}

export function routeHtml(stops: readonly RouteStop[]): Html {
  return html`<div class="route">${stops.map(routeStopHtml)}</div>`
}

/** The files between an entry point and its effects. */
export interface FlowRoute {
  entry: string
  sinks: readonly string[]
  stops: readonly RouteStop[]
}

export function flowRouteHtml({ entry, sinks, stops }: FlowRoute): Html {
  const ends = sinks.slice(0, 3).join(', ')
  return html`<div class="flowroute"><h4>Flow · ${entry}</h4><div class="ends">${kindGlyph('entry')}<span class="cut">${entry}</span>${ends && html`<span class="cut">→ ${ends}</span>`}</div>${routeHtml(stops)}</div>`
}
