import { createReadStream, existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { asText } from '../../../common/json-values.ts'
import { reallyContains } from '../../base/files/paths.ts'
import { openWithSystem } from '../../base/programs/opener.ts'
import { Refused } from '../../base/refused.ts'
import { keepFile } from '../../base/state/hash-store.ts'
import { home } from '../../base/state/home.ts'
import { waitingAsset } from '../../comments/attachments.ts'
import type { WorkTracker } from '../../work/work-tracker.ts'
import { DONE, type Routes, SENT } from '../requests/route.ts'

/** The content types of attachments by file extension. */
const TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
}

/** Images and recordings that agents attached. */
export const assetsRoutes = {
  async 'POST /api/assets/open'({ engine, body }) {
    const name = asText(body.name)
    const file = assetType(name) && (await assetFile(engine, name))
    if (!file) throw new Refused('No such image.', 404)
    openWithSystem(file)
    return DONE
  },

  async 'GET /api/assets/:name'({ engine, request, response, query: { name = '' } }) {
    const type = assetType(name)
    const file = type && (await assetFile(engine, name))
    if (file) await sendFile(request, response, file, type)
    else response.writeHead(404).end()
    return SENT
  },
} satisfies Routes

/** Supports range requests, which video players need for seeking. */
async function sendFile(request: IncomingMessage, response: ServerResponse, file: string, type: string): Promise<void> {
  const { size } = await stat(file)
  const range = byteRange(request.headers.range, size)
  const headers = {
    'content-type': type,
    'accept-ranges': 'bytes',
    // The name is a hash of the content.
    'cache-control': 'private, max-age=31536000, immutable',
  }
  if (range === 'none') {
    response.writeHead(416, { ...headers, 'content-range': `bytes */${size}` }).end()
    return
  }
  if (range) {
    const { start, end } = range
    const length = end - start + 1
    response.writeHead(206, { ...headers, 'content-range': `bytes ${start}-${end}/${size}`, 'content-length': length })
  } else {
    response.writeHead(200, { ...headers, 'content-length': size })
  }
  await pipeline(createReadStream(file, range), response)
}

/** Returns the content type of an attachment, or undefined if the name isn't a valid one. */
export function assetType(name: string): string | undefined {
  const [, ending = ''] = /^[0-9a-f]{16,64}\.([a-z0-9]+)$/.exec(name) ?? []
  return Object.hasOwn(TYPES, ending) ? TYPES[ending] : undefined
}

/** Returns the path of an attachment, and first copies it to the state folder if it is only in a worktree. */
async function assetFile({ tracker }: { tracker: WorkTracker }, name: string): Promise<string | undefined> {
  const file = home('assets', name)
  if (existsSync(file)) return file
  for (const { path } of tracker.list()) {
    const waiting = waitingAsset(path, name)
    // A branch may contain a symbolic link to a private file.
    if (reallyContains(path, waiting)) return keepFile(home('assets'), waiting, () => name)
  }
  return undefined
}

/** Returns the bytes that a `Range` header requests, "none" if there are none, or undefined for the whole file. */
export function byteRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | 'none' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!first && !last) return undefined
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start >= size || start > end ? 'none' : { start, end }
}
