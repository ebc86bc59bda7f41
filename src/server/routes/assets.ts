import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { openWithSystem } from '../../base/programs/opener.ts'
import { assetFile, assetType, byteRange } from '../assets.ts'
import { body, json, str } from '../http.ts'
import { NEXT, type RouteGroup } from '../route.ts'

const FOLDER = '/api/assets/'

/** Pictures and recordings that agents attached: `/api/assets/<name>`. */
export const assetsRoutes: RouteGroup = async (context, request, response, url) => {
  if (url.pathname === '/api/assets/open' && request.method === 'POST') {
    const name = str((await body(request)).name) ?? ''
    const file = assetType(name) && (await assetFile(context, name))
    if (!file) return json(response, { error: 'No such image.' }, 404)
    openWithSystem(file)
    return json(response, { ok: true })
  }
  if (!url.pathname.startsWith(FOLDER)) return NEXT
  const name = url.pathname.slice(FOLDER.length)
  const type = assetType(name)
  if (!type) return NEXT
  const file = await assetFile(context, name)
  if (file) return sendFile(request, response, file, type)
  response.writeHead(404).end()
}

/** In parts when asked so: a player seeks with them. */
async function sendFile(request: IncomingMessage, response: ServerResponse, file: string, type: string): Promise<void> {
  const { size } = await stat(file)
  const range = byteRange(request.headers.range, size)
  const headers = {
    'content-type': type,
    'accept-ranges': 'bytes',
    // Its name is its content.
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
