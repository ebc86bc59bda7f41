import { expect, test } from 'vitest'
import { tabsToClose, type UsedTab } from './upkeep.ts'

const MINUTE = 60_000
const limits = { now: 1000 * MINUTE, idleMs: 180 * MINUTE, perWorktree: 2 }

/** Creates tabs from "id change minutes", with the time since their last use. "watched" may follow. */
const tabs = (...written: string[]) =>
  written.map((text): UsedTab => {
    const [id = '', worktree = '', minutes, watched] = text.split(' ')
    return { id, worktree, lastUsed: limits.now - Number(minutes) * MINUTE, watched: watched !== undefined }
  })

test.each([
  ['tabs that were unused for long', tabs('a x 1', 'b x 181', 'c x 179'), ['b']],
  ['tabs beyond the newest of a change', tabs('a x 11', 'b x 12', 'c x 13', 'd y 14', 'e  15'), ['c']],
  ['no recently used tab, even beyond the newest', tabs('a x 1', 'b x 2', 'c x 9'), []],
  ['no watched tab', tabs('a x 1', 'b x 500 watched', 'c x 2', 'd x 20 watched'), []],
  ['all but the last used tab, since the browser would end', tabs('a x 300', 'b y 200', 'c  200'), ['c', 'a']],
  ['no tab if it is the only one', tabs('a x 300'), []],
])('closes %s', (_, given, ids) => {
  expect(tabsToClose({ tabs: given, ...limits })).toEqual(ids)
})
