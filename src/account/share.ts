import { createCipheriv, randomBytes } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { SHARE_SITE } from '../../common/build-settings.ts'
import { objectOrNone } from '../../common/json-values.ts'
import type { ShareLink } from '../../common/records/shares.ts'
import { home } from '../base/state/home.ts'
import { stateFile } from '../base/state/state-file.ts'
import type { SharedWalk } from './clean-share.ts'

/** The links created on this machine, by walk key. */
export type Shares = Record<string, ShareLink>

// For a large walkthrough, this takes 40% less time than the default level, and the result is hardly longer.
const GZIP = { level: 4, chunkSize: 64 * 1024 }

/** Contains the keys of all links, so only the user may read it. */
const file = () => stateFile<Shares>(home('shares.json'), {}, objectOrNone, { mode: 0o600 })

/** Whether a value can be the page's key for a walkthrough. */
export const validWalkKey = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= 400 && !/[\0\n]/.test(value)

/**
 * Compresses and encrypts a walkthrough. Returns the data and the key in base64url. The data are the IV (12 bytes), the
 * ciphertext and the tag (16 bytes), as AES-GCM in browsers expects them.
 */
export async function sealShare(walk: SharedWalk): Promise<{ data: string; key: string }> {
  const key = randomBytes(32)
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const sealed: Buffer[] = [iv]
  await pipeline(jsonOf(walk), createGzip(GZIP), cipher, async (chunks: AsyncIterable<Buffer>) => {
    for await (const chunk of chunks) sealed.push(chunk)
  })
  sealed.push(cipher.getAuthTag())
  return { data: Buffer.concat(sealed).toString('base64url'), key: key.toString('base64url') }
}

/** Returns the JSON in pieces, since serializing a large walkthrough at once would block all other requests. */
function* jsonOf({ steps, ...walk }: SharedWalk): Generator<string> {
  yield `${JSON.stringify(walk).slice(0, -1)},"steps":[`
  for (const [n, step] of steps.entries()) yield (n ? ',' : '') + JSON.stringify(step)
  yield ']}'
}

/** The key is in the fragment, which browsers never send to a server. */
export const shareUrl = (id: string, key: string): string => `${SHARE_SITE}/w/${id}#${key}`

export const loadShares = (): Shares => file().read()

export function findShare(walk: string): ShareLink | undefined {
  const shares = loadShares()
  return Object.hasOwn(shares, walk) ? shares[walk] : undefined
}

export function rememberShare(walk: string, link: ShareLink): void {
  file().change((shares) => ({ ...shares, [walk]: link }))
}

export function forgetShare(walk: string): void {
  file().change(({ [walk]: _, ...others }) => others)
}
