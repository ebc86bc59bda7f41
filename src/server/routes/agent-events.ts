import { setImmediate as nextTurn } from 'node:timers/promises'
import { readEvent } from '../../agents/read-event.ts'
import { Refused } from '../../base/refused.ts'
import type { Routes } from '../requests/route.ts'

/** Events from the agents' hooks. */
export const agentEventsRoutes = {
  async 'POST /api/agent-event'({ engine, response, body }) {
    const event = readEvent(body)
    if (!event) throw new Refused('Bad agent event.')
    // After the computer wakes, the hook may have given up already. Its closed connection is only detected in the next
    // turn of the event loop.
    await nextTurn()
    const { reply, given } = engine.agents.takeEvent(event, !response.destroyed)
    if (given.length > 0) response.once('close', () => void engine.agents.endAnswer(given, response.writableFinished))
    return reply
  },
} satisfies Routes
