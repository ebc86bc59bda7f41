import type { ServerResponse } from 'node:http'
import type { TabSession } from '../../browser/view/tab-session.ts'
import type { EngineContext } from '../context/context.ts'
import { json } from './http.ts'

/** The session of a change's tab that somebody watches. Without one, the request is answered why not. */
export function watchedTab(
  { tabSession, tabStreams }: EngineContext,
  response: ServerResponse,
  s: string | undefined,
  tab: unknown,
): TabSession | undefined {
  if (!s || typeof tab !== 'string' || tabSession(tab) !== s) {
    json(response, { error: 'Not this review’s tab.' }, 403)
    return undefined
  }
  const session = tabStreams.get(tab)?.session
  if (!session) json(response, { error: 'Not streaming that tab.' }, 400)
  return session
}
