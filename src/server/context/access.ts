import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { isOwner } from '../../base/programs/owners.ts'

/** The properties of the engine that access checks need. */
export interface Access {
  port: number
  token: string
  /** The value of the page's cookie. */
  cookie: string
  loopback: ReadonlySet<string>
}

/** Returns the allowed `Host` values. Any other host is a foreign name that resolves to this machine. */
export const loopbackHosts = (port: number): string[] =>
  ['localhost', '127.0.0.1', '[::1]'].map((name) => `${name}:${port}`)

export const isOwnOrigin = (origin: string, { loopback }: Pick<Access, 'loopback'>): boolean =>
  loopback.has(origin.replace(/^https?:\/\//, ''))

/**
 * Whether a request may use `/api/`: it must bring this run's token or cookie and not come from another site's page. The
 * cookie only counts for the user who runs the engine, since browsers also send it to the servers of other users.
 */
export async function isAllowed(
  { headers, socket }: Pick<IncomingMessage, 'headers' | 'socket'>,
  access: Access,
): Promise<boolean> {
  if (!access.loopback.has(headers.host ?? '')) return false
  if (headers.origin !== undefined && !isOwnOrigin(headers.origin, access)) return false
  // Browsers treat all ports of localhost as one site, so a page of a development server would send our cookie too.
  const site = headers['sec-fetch-site']
  if (site === 'same-site' || site === 'cross-site') return false
  const header = headers['x-quillmap-token']
  if (header) return isSame(String(header), access.token)
  const cookies = cookieValues(headers.cookie ?? '', access.port)
  const brings = (secret: string) => cookies.some((cookie) => isSame(cookie, secret))
  // Scripts may send the token as a cookie, too.
  return brings(access.token) || (brings(access.cookie) && isOwner(socket))
}

function isSame(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)]
  return a.length === b.length && timingSafeEqual(a, b)
}

/** Contains the port, since browsers share cookies between all ports of a host. */
export const cookieName = (port: number): string => `quillmap-${port}`

/** Servers on other ports can set cookies with our name, which must not lock out the page. */
function cookieValues(cookies: string, port: number): string[] {
  const entries = cookies.split(/; */).filter((each) => each.startsWith(`${cookieName(port)}=`))
  return entries.map((entry) => entry.split('=')[1] ?? '')
}
