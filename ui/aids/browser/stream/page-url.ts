/** Identifies a page by its URL. Ignores the fragment unless it is a route. */
export function pageKey(address: string): string {
  if (!URL.canParse(address)) return address.split('#')[0]!
  const { origin, pathname, search, hash } = new URL(address)
  return origin + (pathname.replace(/\/+$/, '') || '/') + search + routeIn(hash)
}

export const samePage = (one: string, other: string): boolean => pageKey(one) === pageKey(other)

/** Returns the path, query and route of a URL. */
export function pagePath(address: string): string {
  if (!URL.canParse(address)) return address
  const { pathname, search, hash } = new URL(address)
  return pathname + search + routeIn(hash) || '/'
}

const routeIn = (hash: string) => (/^#!?\//.test(hash) ? hash : '')
