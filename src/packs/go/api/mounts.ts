import type { MountPrefix } from '../../contract.ts'
import { functionsGiven } from './given-routers.ts'
import { eachPath, linesOf, withParameters } from './paths.ts'
import { routersOf } from './routers.ts'

// `api := r.Group("/api")`, `r.Route("/orders", func(r chi.Router) {`: the routes of the file already contain these paths,
// so they only mark the line as wiring.
const GROUPS_IN_PLACE = /=\s*[\w.]+(?:\.\w+\([^()]*\))*\.(?:Group|PathPrefix)\(\s*"([^"]*)"/g
const CLOSURES_IN_PLACE = /\.Route\(\s*"([^"]*)"\s*,\s*func\s*\(/g

// `http.StripPrefix("/api", s.orders).ServeHTTP(w, r)`
const STRIPPED = /\bhttp\.StripPrefix\(\s*"([^"]+)"\s*,\s*(?:\w+\.)*(\w+)\s*\)\.ServeHTTP\(/g

/** Returns the mounts of handlers whose types are declared in the text: `orders *orders.Handler`. */
function forwarded(text: string): MountPrefix[] {
  const prefixes = new Map<string, string>()
  for (const [, prefix = '', handler = ''] of text.matchAll(STRIPPED)) {
    const [, name] = new RegExp(`\\b${handler}\\s+\\*?((?:\\w+\\.)?[A-Z]\\w*)`).exec(text) ?? []
    // Of two handlers with the same type, each has routes of its own.
    if (name && name !== 'http.Handler' && !prefixes.has(name)) prefixes.set(name, prefix)
  }
  return Array.from(prefixes, ([name, prefix]) => ({ prefix, name }))
}

/** Returns the paths under which the text mounts routers, or adds routes to them in other functions. */
export function mounts(text: string): MountPrefix[] {
  const { calls } = routersOf(linesOf(text))
  const found: MountPrefix[] = [
    ...calls.filter(({ mounted }) => mounted),
    ...calls.filter(({ mounted, prefix, on }) => !mounted && (on || prefix !== '/')),
  ].map(({ fn, prefix, on, held, ofSeveral, ofValue }) => ({
    prefix,
    ...(ofValue ? { ofValue } : { name: fn }),
    ...(held && { member: fn }),
    ...(ofSeveral && { ofSeveral }),
    ...(on && { on }),
  }))
  const mounted = new Set(found.map(({ name }) => name))
  for (const name of functionsGiven(text)) if (!mounted.has(name)) found.push({ prefix: '', name, ofValue: true })
  found.push(...forwarded(text))
  found.push(...Array.from(text.matchAll(GROUPS_IN_PLACE), ([, prefix = '']) => ({ prefix })))
  found.push(...Array.from(text.matchAll(CLOSURES_IN_PLACE), ([, prefix = '']) => ({ prefix })))
  return found.flatMap((mount) =>
    eachPath(mount.prefix).map((prefix) => ({ ...mount, prefix: withParameters(prefix) })),
  )
}
