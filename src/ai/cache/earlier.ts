import type { DiffHunk } from '../../../common/records/diff.ts'
import { oncePer } from '../../base/once.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { cached, store } from './cache.ts'
import { type CacheKey, type ChangeSigns, type Earlier, hash, keyOf } from './cache-keys.ts'

// What was written last for a worktree is shown while the change has moved on. But the next task comes to the same folder, and
// often to the same files. So a change has a name, and each text knows its change.

export type OfChange = Pick<WriteOptions, 'repo' | 'worktree' | 'analysis' | 'place'>

/**
 * Names the change that a worktree has. The name stays while most of its files do; in another place, as on another branch, only
 * while some of their new lines do, too.
 */
export function changeName({ repo, worktree, analysis, place = '' }: OfChange): string {
  const names = namesIn(analysis)
  const known = names.get(worktree)
  if (known) return known
  const key = keyOf.change(worktree)
  const signs = Object.fromEntries(analysis.files.map(({ path, hunks }) => [path, signsOf(hunks)]))
  const last = cached(repo, key)
  const isSame = last && sharesMost(last.signs, signs, last.place === place ? () => true : isAlike)
  const change = { name: isSame ? last.name : hash(JSON.stringify([place, signs])), place, signs }
  if (JSON.stringify(last) !== JSON.stringify(change)) store(repo, key, change)
  const { name } = change
  names.set(worktree, name)
  return name
}

const namesIn = oncePer((_: object) => new Map<string, string>())

/** Keeps what was written last, and which files it tells of. */
export function storeLast<T>(change: OfChange, key: CacheKey<Earlier<T>>, text: T, files: readonly string[]): void {
  store(change.repo, key, { text, change: changeName(change), files })
}

/** What was written last for this change, while most files that it tells of are still in it; `some`: while any is. */
export function lastOf<T>(change: OfChange, key: CacheKey<Earlier<T>>, some = false): T | undefined {
  const last = cached(change.repo, key)
  if (!last || last.change !== changeName(change)) return undefined
  const changed = new Set(change.analysis.files.map(({ path }) => path))
  const still = last.files.filter((path) => changed.has(path)).length
  return still * 2 > last.files.length || (some && still > 0) ? last.text : undefined
}

const MOST_SIGNS = 12
// So much of a file's change stays, at the least, while it is the same one.
const LEAST_SHARED = 1 / 4

/** The lowest of all new lines' hashes: as long as most lines stay, so do most of these. */
const signsOf = oncePer((hunks: readonly DiffHunk[]): readonly number[] => {
  const signs = new Set<number>()
  for (const { lines } of hunks) {
    for (const { t, text } of lines) if (t === '+' && /\w{3}/.test(text)) signs.add(signOf(text.trim()))
  }
  return [...signs].sort((a, b) => a - b).slice(0, MOST_SIGNS)
})

/** FNV-1a. */
function signOf(text: string): number {
  let sign = 0x811c9dc5
  for (let at = 0; at < text.length; at++) sign = Math.imul(sign ^ text.charCodeAt(at), 0x01000193)
  return sign >>> 0
}

/** Whether most files of the smaller change are in the other one, too, and are alike there. */
function sharesMost(before: ChangeSigns, now: ChangeSigns, isLike: typeof isAlike): boolean {
  const [old, present] = [Object.entries(before), Object.keys(now)]
  const still = old.filter(([path, signs]) => now[path] && isLike(signs, now[path]))
  return still.length * 2 > Math.min(old.length, present.length)
}

function isAlike(before: readonly number[], now: readonly number[]): boolean {
  // Lines were only removed, or there are none.
  if (before.length === 0 || now.length === 0) return before.length === now.length
  const shared = before.filter((sign) => now.includes(sign)).length
  return shared >= Math.min(before.length, now.length) * LEAST_SHARED
}
