import { type Html, html } from '../../../kit/markup/html.ts'

/** What the find box looks for: its text in lower case without blanks around it, or empty. */
export type Query = string

export function isFound(query: Query, ...texts: readonly string[]): boolean {
  return !query || texts.some((text) => text.toLowerCase().includes(query))
}

/** Puts what has the query in its own name before what was found by something else. */
export function byName<T>(query: Query, things: readonly T[], nameOf: (thing: T) => string): readonly T[] {
  if (!query) return things
  const isNamed = (thing: T) => isFound(query, nameOf(thing))
  return [...things.filter(isNamed), ...things.filter((thing) => !isNamed(thing))]
}

/** A name with the first place of the query in it marked. */
export function markedName(query: Query, name: string): Html {
  const at = query ? name.toLowerCase().indexOf(query) : -1
  if (at < 0) return html`${name}`
  const end = at + query.length
  return html`${name.slice(0, at)}<mark>${name.slice(at, end)}</mark>${name.slice(end)}`
}
