import { type Html, html } from '../../../kit/markup/html.ts'

/** The text of the find box, trimmed and in lower case. Empty without a search. */
export type Query = string

export function isFound(query: Query, ...texts: readonly string[]): boolean {
  return !query || texts.some((text) => text.toLowerCase().includes(query))
}

/** Moves things whose name matches before those that match in another way. */
export function byName<T>(query: Query, things: readonly T[], nameOf: (thing: T) => string): readonly T[] {
  if (!query) return things
  const isNamed = (thing: T) => isFound(query, nameOf(thing))
  return [...things.filter(isNamed), ...things.filter((thing) => !isNamed(thing))]
}

/** Highlights the first match in a name. */
export function markedName(query: Query, name: string): Html {
  const at = query ? name.toLowerCase().indexOf(query) : -1
  if (at < 0) return html`${name}`
  const end = at + query.length
  return html`${name.slice(0, at)}<mark>${name.slice(at, end)}</mark>${name.slice(end)}`
}
