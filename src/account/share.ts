import { createCipheriv, randomBytes } from 'node:crypto'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { SHARE_SITE } from '../../common/build-settings.ts'
import type { ShareLink } from '../../common/records/shares.ts'
import { home } from '../base/state/home.ts'
import { changeJson, readJson } from '../base/state/json-file.ts'
import type { SharedWalk } from './clean-share.ts'

/** The links made on this machine, by walk key. */
export type Shares = Record<string, ShareLink>

// A large walkthrough takes 40% less time than at the usual level, and is hardly longer.
const GZIP = { level: 4, chunkSize: 64 * 1024 }

const file = () => home('shares.json')

/** Whether a value can be the page's name for a walkthrough. */
export const validWalkKey = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= 400 && !/[\0\n]/.test(value)

/**
 * The walkthrough compressed and encrypted, and the key that opens it, both in base64url. The sealed bytes are the
 * initialisation vector (12), the ciphertext and the tag (16), as browsers' AES-GCM takes them.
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

/** The walkthrough's JSON in pieces: made at once, the text of a large one would hold up every other request. */
function* jsonOf({ steps, ...walk }: SharedWalk): Generator<string> {
  yield `${JSON.stringify(walk).slice(0, -1)},"steps":[`
  for (const [n, step] of steps.entries()) yield (n ? ',' : '') + JSON.stringify(step)
  yield ']}'
}

/** The key stands in the fragment, which browsers send to no server. */
export const shareUrl = (id: string, key: string): string => `${SHARE_SITE}/w/${id}#${key}`

export const loadShares = (): Shares => readJson<Shares>(file(), {})

/** The link made for a walkthrough, if any. */
export function findShare(walk: string): ShareLink | undefined {
  const shares = loadShares()
  return Object.hasOwn(shares, walk) ? shares[walk] : undefined
}

export function rememberShare(walk: string, link: ShareLink): void {
  change((shares) => ({ ...shares, [walk]: link }))
}

export function forgetShare(walk: string): void {
  change(({ [walk]: _, ...others }) => others)
}

/** The file holds the keys of all links, so only the person may read it. */
function change(edit: (shares: Shares) => Shares): void {
  changeJson<Shares>(file(), {}, edit, { mode: 0o600 })
}
