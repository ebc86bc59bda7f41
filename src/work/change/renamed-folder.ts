import { existsSync, renameSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import { asList, asObject, asText } from '../../../common/json-values.ts'
import { namesIn } from '../../base/files/folders.ts'
import { home } from '../../base/state/home.ts'
import { readJson } from '../../base/state/json-file.ts'
import { identityOf } from '../../git/worktree/repo-root.ts'
import { moveMarks } from './work-state.ts'

/**
 * Called for a worktree without stored changes. If its folder had another name before, the comments on its other
 * branches and the user's marks are still stored under the id of that folder. Moves them to the new id.
 */
export function takeOverState(id: string, worktree: string): void {
  const identity = identityOf(worktree)
  // This file system doesn't store when files were created, so a deleted worktree may have had the same identity.
  if (identity.endsWith(' 0')) return
  const stored = namesIn(home('changes'))
  const before =
    identity && stored.find((name) => /^[^.]+\.json$/.test(name) && latestPlace(name).endsWith(`|${identity}`))
  if (!before) return
  const old = before.slice(0, -'.json'.length)
  for (const name of stored.filter((name) => name.startsWith(`${old}.`))) {
    const to = home('changes', id + name.slice(old.length))
    attempt(() => existsSync(to) || renameSync(home('changes', name), to))
  }
  attempt(() => moveMarks(old, id))
}

/** The end of a `NamedChange.place` identifies the worktree. */
const latestPlace = (name: string) => asText(asObject(asList(readJson<unknown>(home('changes', name), []))[0]).place)
