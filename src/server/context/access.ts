import { timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'

/** What the access rule needs to know of the running engine. */
export interface Door {
  port: number
  token: string
  loopback: ReadonlySet<string>
}

/** The `Host` values that name this engine: any other one is a foreign name that was made to point at this machine. */
export const loopbackHosts = (port: number): string[] =>
  ['localhost', '127.0.0.1', '[::1]'].map((name) => `${name}:${port}`)

/** Whether an `Origin` header names the engine's own page. */
export const isOwnOrigin = (origin: string, { loopback }: Pick<Door, 'loopback'>): boolean =>
  loopback.has(origin.replace(/^https?:\/\//, ''))

/** Whether a request may use `/api/`: it comes from the engine's own page, or brings this run's token. */
export function isAllowed(headers: IncomingHttpHeaders, door: Door): boolean {
  if (!door.loopback.has(headers.host ?? '')) return false
  if (headers.origin !== undefined && !isOwnOrigin(headers.origin, door)) return false
  // Browsers take all ports of localhost for one site: the page of a development server would bring our cookie along.
  const site = headers['sec-fetch-site']
  if (site === 'same-site' || site === 'cross-site') return false
  const header = headers['x-quillmap-token']
  const given = Buffer.from((typeof header === 'string' && header) || cookieToken(headers.cookie ?? '', door.port))
  const token = Buffer.from(door.token)
  return given.length === token.length && timingSafeEqual(given, token)
}

/** The port in its name keeps the cookies of several engines apart: browsers share them between ports. */
export const cookieName = (port: number): string => `quillmap-${port}`

function cookieToken(cookies: string, port: number): string {
  const entry = cookies.split(/; */).find((each) => each.startsWith(`${cookieName(port)}=`))
  return entry?.split('=')[1] ?? ''
}
