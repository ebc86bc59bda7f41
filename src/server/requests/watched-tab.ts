import type { ServerResponse } from 'node:http'
import type { TabSession } from '../../browser/view/tab-session.ts'
import type { EngineContext } from '../context/context.ts'
import { json } from './http.ts'

/** The session of a change's tab that somebody watches. Without one, the request is answered why not. */
export function watchedTab(
  { tabSession, tabStreams }: EngineContext,
  response: ServerResponse,
  sessionId: string | undefined,
  tab: unknown,
): TabSession | undefined {
  if (!sessionId || typeof tab !== 'string' || tabSession(tab) !== sessionId) {
    json(response, { error: 'Not this review’s tab.' }, 403)
    return undefined
  }
  const session = tabStreams.get(tab)?.session
  if (!session) json(response, { error: 'Not streaming that tab.' }, 400)
  return session
}
