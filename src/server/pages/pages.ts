import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { asText } from '../../../common/json-values.ts'
import { isOwner } from '../../base/programs/owners.ts'
import { proofOf } from '../../base/state/engine-client.ts'
import { cookieName, isOwnOrigin } from '../context/access.ts'
import type { EngineContext } from '../context/context.ts'
import { body, json } from '../requests/http.ts'
import type { Call } from '../requests/route.ts'
import { page, uiFile } from './page.ts'
import { signedInPage, strangerPage } from './small-pages.ts'

const FRESH = { 'cache-control': 'no-store' }
const PAGE = { 'content-type': 'text/html', ...FRESH }

interface PageFile {
  file: string
  headers: OutgoingHttpHeaders
  /** Missing from installed packages. */
  optional?: true
}

const font = (name: string): PageFile => ({
  file: uiFile(`fonts/${name}.woff2`),
  headers: { 'content-type': 'font/woff2', 'cache-control': 'max-age=31536000, immutable' },
})

/** The page's files by path. No other file can be requested. */
const FILES: Record<string, PageFile> = {
  '/app.js': { file: uiFile('app.js'), headers: { 'content-type': 'text/javascript', ...FRESH } },
  '/app.js.map': { file: uiFile('app.js.map'), headers: { 'content-type': 'application/json', ...FRESH } },
  '/fonts/inter.woff2': font('inter'),
  '/fonts/jetbrains-mono-400.woff2': font('jetbrains-mono-400'),
  '/fonts/jetbrains-mono-500.woff2': font('jetbrains-mono-500'),
  // Sample data for developing the page.
  '/fixtures/demo.json': {
    file: uiFile('fixtures/demo.json'),
    headers: { 'content-type': 'application/json', ...FRESH },
    optional: true,
  },
}

/**
 * Serves the page, which has no token until it has loaded. So the request's host is checked here. Returns false if the
 * request is for something else.
 */
export async function servePage({ engine, request, response, url }: Call): Promise<boolean> {
  const answer = (content: string | Buffer, headers: OutgoingHttpHeaders, status = 200) => {
    response.writeHead(status, headers).end(content)
    return true
  }
  if (!engine.loopback.has(request.headers.host ?? '')) return answer('Quillo only answers on localhost.', {}, 421)
  switch (`${request.method} ${url.pathname}`) {
    case 'GET /proof':
      return answer(await proofOf(engine.token, url.searchParams.get('of') ?? ''), FRESH)
    case 'GET /account/signed-in':
      return answer(signedInPage(), { ...PAGE, 'referrer-policy': 'no-referrer' })
    case 'POST /account/signed-in':
      await signIn(engine, request, response)
      return true
  }
  if (url.pathname === '/') {
    if (!(await isOwner(request.socket))) return answer(strangerPage(), PAGE, 403)
    const cookie = `${cookieName(engine.port)}=${engine.cookie}; Path=/; HttpOnly; SameSite=Strict`
    return answer(await page(), { ...PAGE, 'set-cookie': cookie })
  }
  const asset = Object.hasOwn(FILES, url.pathname) && FILES[url.pathname]
  if (!asset || (asset.optional && !existsSync(asset.file))) return false
  return answer(await readFile(asset.file), asset.headers)
}

/**
 * Signs in with the session from a mailed link. The link may have opened in a browser without this run's cookie, so the
 * request is identified by its origin.
 */
async function signIn(engine: EngineContext, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { account, usage } = engine
  if (!isOwnOrigin(request.headers.origin ?? '', engine)) return json(response, { error: 'Not allowed.' }, 403)
  const { accessToken, refreshToken, expiresIn } = await body(request)
  await account.acceptLink({
    accessToken: asText(accessToken),
    refreshToken: asText(refreshToken),
    expiresIn: Number(expiresIn) || undefined,
  })
  usage.capture('signed in', { method: 'link' })
  engine.texts.queueStories()
  json(response, { ok: true })
}
