import { timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'

/** The properties of the engine that access checks need. */
export interface Door {
  port: number
  token: string
  loopback: ReadonlySet<string>
}

/** Returns the allowed `Host` values. Any other host is a foreign name that resolves to this machine. */
export const loopbackHosts = (port: number): string[] =>
  ['localhost', '127.0.0.1', '[::1]'].map((name) => `${name}:${port}`)

export const isOwnOrigin = (origin: string, { loopback }: Pick<Door, 'loopback'>): boolean =>
  loopback.has(origin.replace(/^https?:\/\//, ''))

/** Whether a request may use `/api/`: it must bring this run's token and not come from another site's page. */
export function isAllowed(headers: IncomingHttpHeaders, door: Door): boolean {
  if (!door.loopback.has(headers.host ?? '')) return false
  if (headers.origin !== undefined && !isOwnOrigin(headers.origin, door)) return false
  // Browsers treat all ports of localhost as one site, so a page of a development server would send our cookie too.
  const site = headers['sec-fetch-site']
  if (site === 'same-site' || site === 'cross-site') return false
  const header = headers['x-quillmap-token']
  const given = Buffer.from((typeof header === 'string' && header) || cookieToken(headers.cookie ?? '', door.port))
  const token = Buffer.from(door.token)
  return given.length === token.length && timingSafeEqual(given, token)
}

/** Contains the port, since browsers share cookies between all ports of a host. */
export const cookieName = (port: number): string => `quillmap-${port}`

function cookieToken(cookies: string, port: number): string {
  const entry = cookies.split(/; */).find((each) => each.startsWith(`${cookieName(port)}=`))
  return entry?.split('=')[1] ?? ''
}
