import { Refused } from '../../base/refused.ts'
import { takeInput } from '../../browser/view/input.ts'
import { viewSize } from '../../browser/view/view-size.ts'
import { DONE, type Routes, SENT } from '../requests/route.ts'
import { watchedTab } from '../requests/watched-tab.ts'

const STREAM = {
  'content-type': 'application/octet-stream',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
  connection: 'keep-alive',
}

/** The live view of a tab, and the user's input for it. */
export const liveViewRoutes = {
  async 'GET /api/browser/stream'({ engine, response, changeId, query }) {
    const tab = (await engine.browser.tabsOfChange(changeId)).find(({ id }) => id === query.tab)
    if (!tab) throw new Refused('No such tab.', 404)
    response.writeHead(200, STREAM).flushHeaders()
    await engine.browser.watchTab(tab, viewSize(query), response)
    return SENT
  },

  async 'POST /api/browser/input'({ engine, changeId, body }) {
    const text = await takeInput(watchedTab(engine, changeId, body.tab), body)
    return text === undefined ? DONE : { text }
  },
} satisfies Routes
