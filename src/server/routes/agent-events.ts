import { setImmediate as nextTurn } from 'node:timers/promises'
import { readEvent } from '../../agents/read-event.ts'
import { body, json } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

/** Events from the agents' hooks: `/api/agent-event`. */
export const agentEventsRoutes: RouteGroup = async ({ context, request, response, url }) => {
  if (request.method !== 'POST' || url.pathname !== '/api/agent-event') return NEXT
  const event = readEvent(await body(request))
  if (!event) return json(response, { error: 'Bad agent event.' }, 400)
  // After the computer wakes, the hook may have given up already. Its closed connection is only detected in the next
  // turn of the event loop.
  await nextTurn()
  const { reply, given } = context.takeEvent(event, !response.destroyed)
  if (given.length > 0) response.once('close', () => void context.endAnswer(given, response.writableFinished))
  json(response, reply)
}
