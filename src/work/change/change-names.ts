import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { attempt } from '../../../common/attempt.ts'
import { asObject, asText, objectOrNone } from '../../../common/json-values.ts'
import { oncePer } from '../../../common/once.ts'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import { home } from '../../base/state/home.ts'
import { type StateFile, stateFile } from '../../base/state/state-file.ts'
import { forgetRestored, MOST_CHANGES, swapComments } from '../../comments/past-comments.ts'
import { takeOverState } from './renamed-folder.ts'
import { changeMarks } from './work-state.ts'

// Successive tasks often use the same folder, and even the same files. The change name tells them apart, so that marks
// and comments stay with the right one.

/** By path, the lowest hashes of the new lines in each file. See `signsOf`. */
export type ChangeSigns = Readonly<Record<string, readonly number[]>>

/** A change as of its latest analysis. */
interface NamedChange {
  name: string
  /** Where the change started, such as its branch. The next change in the same folder starts elsewhere. */
  place: string
  signs: ChangeSigns
}

/** The names of two successive changes in a worktree. Edits until `until`, in milliseconds, belong to the first one. */
export interface Replacement {
  before: string
  now: string
  until: number
}

/**
 * How long to wait before new signs of the same change are stored, so that the page gets its analysis first. If the engine
 * ends before, the earlier signs still identify the change.
 */
const STORE_MS = 500
const MOST_SIGNS = 12
// A file with fewer of its signs in common belongs to another change.
const LEAST_SHARED = 1 / 4

/**
 * Names the current change of a folder. `known` are its previous ones, latest first. A change keeps its name while most
 * of its files stay. In another place, or if it isn't the latest one, their lines must be similar, too.
 */
export function nameChange(known: readonly NamedChange[], place: string, signs: ChangeSigns): NamedChange {
  const [last] = known
  const same = known.find((before) =>
    sharesMost(before.signs, signs, before === last && before.place === place ? () => true : isAlike),
  )
  return { name: same?.name ?? nameOf(place, signs), place, signs }
}

const nameOf = (...what: [string, ChangeSigns]) =>
  createHash('sha256').update(JSON.stringify(what)).digest('hex').slice(0, 24)

/** Recognizes the change of each worktree, even after a restart of the engine. */
export class ChangeNames {
  readonly #persist: boolean
  /** By change id. Used only without `persist`. */
  readonly #known = new Map<string, readonly NamedChange[]>()

  constructor({ persist }: { persist: boolean }) {
    this.#persist = persist
  }

  /**
   * Names the current change of a worktree. When the name changes, swaps the user's marks, too. `before` is the name of the
   * change that it has replaced, if any.
   */
  note(id: string, place: string, signs: ChangeSigns, worktree?: string): { name: string; before?: string } {
    const file = stateFile<readonly NamedChange[]>(home('changes', `${id}.json`), [], areNamed)
    if (this.#persist && worktree && file.read().length === 0) takeOverState(id, worktree)
    const known = this.#persist ? file.read() : (this.#known.get(id) ?? [])
    const now = nameChange(known, place, signs)
    const before = known[0] ?? now
    const isOther = before.name !== now.name
    try {
      // Swap comments only in another place. In the same one, the agent may have started over because of them.
      if (isOther && worktree && before.place !== place) swapComments(id, worktree, before.name, now.name)
    } catch {
      // Don't store the new name, so that the next analysis tries again.
      return { name: now.name }
    }
    const after = [now, ...known.filter(({ name }) => name !== now.name)].slice(0, MOST_CHANGES)
    attempt(() => {
      if (!this.#persist) this.#known.set(id, after)
      else if (known[0]?.name === now.name && before.place === place) storeSoon(file, now)
      else file.change(() => after)
      if (worktree) forgetRestored(id, worktree, now.name)
    })
    if (isOther) attempt(() => changeMarks(id, before.name, now.name))
    return { name: now.name, ...(isOther && { before: before.name }) }
  }
}

/** By then, another change may have begun, or the folder was renamed and the file is missing. */
function storeSoon(file: StateFile<readonly NamedChange[]>, change: NamedChange): void {
  const store = () => {
    const known = file.read()
    const changes = known.map((each) => (each.name === change.name ? change : each))
    if (!isDeepStrictEqual(changes, known)) file.change(() => changes)
  }
  setTimeout(() => attempt(store), STORE_MS).unref()
}

const areNamed = (stored: unknown) =>
  Array.isArray(stored) &&
  stored.map(asObject).every(({ name, place, signs }) => asText(name) && asText(place) && hasLists(signs))

const hasLists = (value: unknown) => objectOrNone(value) && Object.values(asObject(value)).every(Array.isArray)

/** Returns the lowest hashes of the new lines of each file. While most lines stay, so do most of these hashes. */
export const signsOf = (files: readonly AnalysisFile[]): ChangeSigns =>
  Object.fromEntries(files.map(({ path, hunks }) => [path, signsIn(hunks)]))

const signsIn = oncePer((hunks: readonly DiffHunk[]) => {
  const lines = hunks.flatMap((hunk) => hunk.lines.filter(({ t, text }) => t === '+' && /\w{3}/.test(text)))
  const signs = new Set(lines.map(({ text }) => signOf(text.trim())))
  return [...signs].sort((a, b) => a - b).slice(0, MOST_SIGNS)
})

/** FNV-1a. */
function signOf(text: string): number {
  let sign = 0x811c9dc5
  for (let at = 0; at < text.length; at++) sign = Math.imul(sign ^ text.charCodeAt(at), 0x01000193)
  return sign >>> 0
}

/** Whether most files of the smaller change are also in the other one, and alike. */
function sharesMost(before: ChangeSigns, now: ChangeSigns, isLike: typeof isAlike): boolean {
  const [old, present] = [Object.entries(before), Object.keys(now)]
  const still = old.filter(([path, signs]) => now[path] && isLike(signs, now[path]))
  return still.length * 2 > Math.min(old.length, present.length)
}

function isAlike(before: readonly number[], now: readonly number[]): boolean {
  // One of them has no new lines, for example because lines were only removed.
  if (before.length === 0 || now.length === 0) return before.length === now.length
  const shared = before.filter((sign) => now.includes(sign)).length
  return shared >= Math.min(before.length, now.length) * LEAST_SHARED
}
