import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { attempt } from '../../../common/attempt.ts'
import type { AnalysisFile } from '../../../common/records/analysis.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'
import { changeTalk } from '../../comments/aside.ts'
import { changeMarks } from './work-state.ts'

// The next task comes to the same folder, and often to the same files. So a change has a name, and what belongs to it goes by that.

/** Some signs of the changed lines in each file. */
export type ChangeSigns = Readonly<Record<string, readonly number[]>>

/** A change as it was last seen in its folder. */
interface NamedChange {
  name: string
  /** Where it began, such as its branch: the next one of the same folder begins elsewhere. */
  place: string
  signs: ChangeSigns
}

/** An agent that goes to another branch for a moment comes back. */
const MOST_KNOWN = 4
const MOST_SIGNS = 12
// So much of a file's change stays, at the least, while it is the same one.
const LEAST_SHARED = 1 / 4

/**
 * Names the change that a folder has now; `known` are its last ones, the latest first. The name stays the same while most
 * files do. In another place, as on another branch, these files must have new lines in common, too.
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

/** Knows which change each worktree has, also after a restart of the engine. */
export class ChangeNames {
  readonly #persist: boolean
  /** By session id; without `persist` they are kept for this run. */
  readonly #known = new Map<string, readonly NamedChange[]>()

  constructor({ persist }: { persist: boolean }) {
    this.#persist = persist
  }

  /** Names the change that a worktree has now. Where it is another one than before, so are the reviewer's marks. */
  note(id: string, place: string, signs: ChangeSigns, worktree?: string): string {
    const file = home('changes', `${id}.json`)
    const known = this.#persist ? readJson<readonly NamedChange[]>(file, []) : (this.#known.get(id) ?? [])
    const now = nameChange(known, place, signs)
    const after = [now, ...known.filter(({ name }) => name !== now.name)].slice(0, MOST_KNOWN)
    if (!this.#persist) this.#known.set(id, after)
    // On a full disk the names hold for as long as they can be found.
    else if (!isDeepStrictEqual(after, known)) attempt(() => writeJson(file, after))
    const before = known[0] ?? now
    if (before.name !== now.name) {
      attempt(() => changeMarks(id, before.name, now.name))
      // In the same place the agent may only have begun anew, as it was told.
      if (worktree && before.place !== place) attempt(() => changeTalk(id, worktree, before.name, now.name))
    }
    return now.name
  }
}

/** A file's signs are the lowest hashes of its new lines: as long as most of the lines stay, most of the signs do. */
export function signsOf(files: readonly AnalysisFile[]): ChangeSigns {
  return Object.fromEntries(
    files.map(({ path, hunks }) => {
      const lines = hunks.flatMap((hunk) => hunk.lines.filter(({ t, text }) => t === '+' && /\w{3}/.test(text)))
      const signs = new Set(lines.map(({ text }) => signOf(text.trim())))
      return [path, [...signs].sort((a, b) => a - b).slice(0, MOST_SIGNS)]
    }),
  )
}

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
