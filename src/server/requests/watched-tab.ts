import type { ServerResponse } from 'node:http'
import type { WatchedTab } from '../../browser/view/watched-tab.ts'
import type { EngineContext } from '../context/context.ts'
import { json } from './http.ts'

/** Returns a change's tab if a page is watching it. Otherwise responds with an error and returns undefined. */
export function watchedTab(
  { changeOfTab, tabStreams }: EngineContext,
  response: ServerResponse,
  changeId: string | undefined,
  tab: unknown,
): WatchedTab | undefined {
  if (!changeId || typeof tab !== 'string' || changeOfTab(tab) !== changeId) {
    json(response, { error: 'Not this review’s tab.' }, 403)
    return undefined
  }
  const watched = tabStreams.get(tab)?.watched
  if (!watched) json(response, { error: 'Not streaming that tab.' }, 400)
  return watched
}
