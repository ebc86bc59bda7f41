import { createDecipheriv } from 'node:crypto'
import { gunzipSync } from 'node:zlib'

/**
 * Does the same as the web page behind a shared link: finds the encrypted text by its id and decrypts it with the
 * link's key.
 */
export function openShare(url: string, sealed: ReadonlyMap<string, string>): unknown {
  const { pathname, hash } = new URL(url)
  const bytes = Buffer.from(sealed.get(pathname.replace('/w/', '')) ?? '', 'base64url')
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(hash.slice(1), 'base64url'), bytes.subarray(0, 12))
  decipher.setAuthTag(bytes.subarray(-16))
  const opened = Buffer.concat([decipher.update(bytes.subarray(12, -16)), decipher.final()])
  return JSON.parse(gunzipSync(opened).toString())
}
