import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PKG_ROOT } from '../base/home.ts'
import { cookieName } from './access.ts'
import { NEXT, type RouteGroup } from './route.ts'

/** Stands before every whole page that the engine writes. */
const DOCTYPE = `<!doctype html>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
`

const FRESH = { 'cache-control': 'no-store' }

/** The page's files, by their path: a request reads these and nothing else from the disk. */
const FILES: Record<string, { file: string; headers: Record<string, string> }> = {
  '/app.js': { file: 'app.js', headers: { 'content-type': 'text/javascript', ...FRESH } },
  '/app.js.map': { file: 'app.js.map', headers: { 'content-type': 'application/json', ...FRESH } },
  ...Object.fromEntries(
    ['inter', 'jetbrains-mono-400', 'jetbrains-mono-500'].map((name) => [
      `/fonts/${name}.woff2`,
      {
        file: `fonts/${name}.woff2`,
        headers: { 'content-type': 'font/woff2', 'cache-control': 'max-age=31536000, immutable' },
      },
    ]),
  ),
}

const uiFile = (name: string) => join(PKG_ROOT, 'dist/ui', name)

/** Serves the page, which has to load before it holds the token; so it checks the request's host itself. */
export const pagesRoutes: RouteGroup = async (context, request, response, url) => {
  if (!context.loopback.has(request.headers.host ?? '')) {
    response.writeHead(421).end('Quillo only answers on localhost.')
    return
  }
  if (url.pathname === '/') {
    const markup = await readFile(uiFile('index.html'), 'utf8')
    response
      .writeHead(200, {
        'content-type': 'text/html',
        ...FRESH,
        'set-cookie': `${cookieName(context.port)}=${context.token}; Path=/; HttpOnly; SameSite=Strict`,
      })
      .end(DOCTYPE + markup)
    return
  }
  const asset = Object.hasOwn(FILES, url.pathname) && FILES[url.pathname]
  if (!asset) return NEXT
  const bytes = await readFile(uiFile(asset.file))
  response.writeHead(200, asset.headers).end(bytes)
}
