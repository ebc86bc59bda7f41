import type { ServerResponse } from 'node:http'
import type { SessionsReply } from '../../../common/records/work.ts'
import { hooksInstalled } from '../../agents/connect-hooks.ts'
import { loadConfig } from '../../work/work-state.ts'
import type { EngineContext } from '../context.ts'
import { eventText } from '../events.ts'
import { json } from '../http.ts'
import { NEXT, type RouteGroup } from '../route.ts'

/** The list of changes with the reviewer's own marks, and the event stream. */
export const workRoutes: RouteGroup = (context, _request, response, url) => {
  switch (url.pathname) {
    case '/api/sessions':
      return json(response, sessionsReply(context))
    case '/api/events':
      return openStream(context, response)
    default:
      return NEXT
  }
}

function sessionsReply({ ws, listed, pending }: EngineContext): SessionsReply {
  const { archived = {}, dismissed = {}, viewed = {} } = loadConfig()
  return {
    sessions: listed(),
    repos: ws.repos,
    archived,
    dismissed,
    viewed,
    pending: [...pending.values()],
    hooks: hooksInstalled(),
    profileSuggested: [...ws.atlases.values()].some((atlas) => !atlas.profileSource && !!atlas.suggestedProfile),
  }
}

/** Opens with the whole list, for this page alone, so that a page that reconnects has missed nothing. */
function openStream({ clients, listed }: EngineContext, response: ServerResponse): void {
  response.writeHead(200, {
    'content-type': 'text/event-stream',
    'cache-control': 'no-cache',
    connection: 'keep-alive',
  })
  response.write(eventText('sessions', listed()))
  clients.add(response)
  response.on('close', () => clients.delete(response))
}
