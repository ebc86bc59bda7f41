import { Refused } from '../../base/refused.ts'
import type { WatchedTab } from '../../browser/view/watched-tab.ts'
import type { EngineContext } from '../context/context.ts'

/** Returns a change's tab that a page is watching. Throws a `Refused` for any other. */
export function watchedTab(
  { browser: { changeOfTab, tabStreams } }: EngineContext,
  changeId: string | undefined,
  tab: unknown,
): WatchedTab {
  if (!changeId || typeof tab !== 'string' || changeOfTab(tab) !== changeId) {
    throw new Refused('Not this review’s tab.', 403)
  }
  const watched = tabStreams.get(tab)?.watched
  if (!watched) throw new Refused('Not streaming that tab.')
  return watched
}
