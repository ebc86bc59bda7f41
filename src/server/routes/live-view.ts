import { takeInput } from '../../browser/view/input.ts'
import { viewSize } from '../../browser/view/view-size.ts'
import { body, json } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'
import { watchedTab } from '../requests/watched-tab.ts'

const STREAM = {
  'content-type': 'application/octet-stream',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
  connection: 'keep-alive',
}

/** The live view of a tab, and the user's input for it: `/api/browser/stream` and `/api/browser/input`. */
export const liveViewRoutes: RouteGroup = async ({ context, request, response, url, changeId }) => {
  if (url.pathname === '/api/browser/stream') {
    const asked = Object.fromEntries(url.searchParams)
    const tab = (await context.tabsOfChange(changeId)).find(({ id }) => id === asked.tab)
    if (!tab) return json(response, { error: 'No such tab.' }, 404)
    response.writeHead(200, STREAM).flushHeaders()
    return context.watchTab(tab, viewSize(asked), response)
  }
  if (url.pathname !== '/api/browser/input' || request.method !== 'POST') return NEXT
  const input = await body(request)
  const tab = watchedTab(context, response, changeId, input.tab)
  if (!tab) return
  const text = await takeInput(tab, input)
  json(response, text === undefined ? { ok: true } : { text })
}
