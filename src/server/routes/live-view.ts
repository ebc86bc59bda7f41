import { takeInput } from '../../browser/view/input.ts'
import { viewSize } from '../../browser/view/view-size.ts'
import { body, json, str } from '../http.ts'
import { NEXT, type RouteGroup } from '../route.ts'

const STREAM = {
  'content-type': 'application/octet-stream',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
  connection: 'keep-alive',
}

/** Watching a tab of the agents' browser, and taking its mouse and keys: `/api/browser/stream` and `/api/browser/input`. */
export const liveViewRoutes: RouteGroup = async (context, request, response, url, s) => {
  if (url.pathname === '/api/browser/stream') {
    const asked = Object.fromEntries(url.searchParams)
    const tab = (await context.sessionTabs(s)).find(({ id }) => id === asked.tab)
    if (!tab) return json(response, { error: 'No such tab.' }, 404)
    response.writeHead(200, STREAM).flushHeaders()
    return context.watchTab(tab, viewSize(asked), response)
  }
  if (url.pathname !== '/api/browser/input' || request.method !== 'POST') return NEXT
  const input = await body(request)
  const tab = str(input.tab)
  if (!s || !tab || context.tabSession(tab) !== s) return json(response, { error: 'Not this review’s tab.' }, 403)
  const live = context.tabStreams.get(tab)
  if (!live) return json(response, { error: 'Not streaming that tab.' }, 400)
  const text = await takeInput(live.session, input)
  json(response, text === undefined ? { ok: true } : { text })
}
