import { createHash } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { asObject, objectOrNone } from '../../../common/json-values.ts'
import { oncePer } from '../../../common/once.ts'
import type { BaseOption } from '../../../common/records/work.ts'
import { realPath } from '../../base/files/paths.ts'
import { home } from '../../base/state/home.ts'
import { stateFile } from '../../base/state/state-file.ts'
import { readBranches } from '../../git/history/branches.ts'
import { readHead } from '../../git/history/head.ts'
import { History } from '../../git/history/history.ts'
import { mainBranch } from '../../git/history/main-branch.ts'
import { fullRef, shortRef } from '../../git/history/refs.ts'
import { mergedCommit } from '../../git/worktree/git-folder.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'
import { type Base, commitAt, findBase, type Position, plainName } from './base-finder.ts'

// Bases expire because the cache key doesn't change when the parent branch moves.
const KEPT_MS = 60_000
const MAX_OPTIONS = 12

/** A base picked by the user. It applies only to this branch, since the next task may use the same folder. */
interface Pick {
  ref: string
  branch?: string
}

/** By real path of the worktree. Earlier versions stored only the ref. */
type Picks = Record<string, unknown>

const picksFile = () => stateFile<Picks>(home('bases.json'), {}, objectOrNone)

/** Finds the base of each change, and stores the bases that the user has picked. */
export class Bases {
  readonly #persist: boolean
  readonly #picks = new Map<string, Pick>()
  readonly #found = new Map<string, { key: string; at: number; result: Base }>()

  constructor({ persist }: { persist: boolean }) {
    this.#persist = persist
    if (!persist) return
    for (const [path, kept] of Object.entries(picksFile().read())) {
      const { ref, branch } = typeof kept === 'string' ? { ref: kept } : asObject(kept)
      if (typeof ref === 'string') this.#picks.set(path, { ref, ...(typeof branch === 'string' && { branch }) })
    }
  }

  /** Caches `findBase` until HEAD, the branch or a target moves, but for a minute at most. */
  async baseOf(
    worktree: string,
    targets: readonly string[],
    stackable: ReadonlySet<string> = new Set(),
    cutPoint = false,
    position?: Position,
  ): Promise<Base> {
    const at = position ?? (await readPosition(worktree))
    const commits = targets.map((target) => commitAt(at, target) ?? '')
    const merged = mergedCommit(worktree)
    const key = [at.head, at.branch, merged, ...commits, digest(stackable), cutPoint].join(' ')
    const known = this.#found.get(worktree)
    if (known?.key === key && performance.now() - known.at < KEPT_MS) return known.result
    const found = await findBase(worktree, at, targets, stackable, cutPoint)
    const result = merged ? await baseInMerge(found, merged, commits, at) : found
    this.#found.set(worktree, { key, at: performance.now(), result })
    return result
  }

  /**
   * Returns the ref that the user has picked. Without `branch`, as during a rebase, the pick for any branch applies.
   */
  picked(worktree: string, branch?: string): string | undefined {
    const pick = this.#picks.size > 0 ? this.#picks.get(realPath(worktree)) : undefined
    return pick && (!branch || !pick.branch || pick.branch === branch) ? pick.ref : undefined
  }

  /** Sets the base of a worktree; null restores the automatic choice. */
  pick(worktree: string, ref: string | null, branch?: string): void {
    const path = realpathSync(worktree)
    const pick = ref && { ref, branch }
    if (pick) this.#picks.set(path, pick)
    else this.#picks.delete(path)
    this.#found.delete(worktree)
    if (!this.#persist) return
    try {
      picksFile().change(({ [path]: _before, ...others }) => (pick ? { ...others, [path]: pick } : others))
    } catch {
      // Not fatal: the choice applies until the engine stops.
    }
  }

  /** Updates a pick if its base or its branch has been renamed. `renames` is only called if one of them is gone. */
  async followRenames(
    worktree: string,
    branches: ReadonlyMap<string, string>,
    renames: () => Promise<ReadonlyMap<string, string>>,
  ): Promise<void> {
    const pick = this.#picks.size > 0 ? this.#picks.get(realPath(worktree)) : undefined
    if (!pick) return
    const { ref, branch = ref } = pick
    const gone = [ref, branch].filter((name) => !branches.has(fullRef(name)))
    const names = gone.length > 0 ? await renames() : new Map<string, string>()
    const isRenamed = gone.some((name) => names.has(name))
    // The user may have picked another base in the meantime.
    if (!isRenamed || this.#picks.get(realPath(worktree)) !== pick) return
    const nameNow = (name: string) => (gone.includes(name) && names.get(name)) || name
    this.pick(worktree, nameNow(ref), pick.branch && nameNow(pick.branch))
  }

  /** Returns the bases that the user can choose from, fewest commits ahead first. */
  async options({ path, repo, branch }: WorktreeSession): Promise<BaseOption[]> {
    const position = await readPosition(path)
    const main = await mainBranch(repo, position.branches)
    const merged = commitAt(position, `origin/${main}`) ?? commitAt(position, main)
    const { head, branches, history } = position
    const own = new Set((merged ? await history.between(merged, head) : []).map(({ id }) => id))
    const others = [...branches].flatMap(([ref, commit]) => (own.has(commit) ? shortRef(ref) : []))
    const passedOver = [branch, `origin/${branch}`, 'origin/HEAD']
    const options = new Map<string, BaseOption>()
    for (const ref of [main, `origin/${main}`, ...others.filter((other) => !passedOver.includes(other))]) {
      const commit = commitAt(position, ref)
      const base = commit && (await history.mergeBase(head, commit))
      if (!base) continue
      // Offer a branch and its pushed copy only once if they have the same merge base.
      const choice = `${plainName(ref)} ${base}`
      if (options.has(choice)) continue
      const label = ref === `origin/${main}` ? ref : plainName(ref)
      options.set(choice, { ref, label, ahead: await history.count(base, head) })
      if (options.size === MAX_OPTIONS) break
    }
    return [...options.values()].sort((a, b) => a.ahead - b.ahead)
  }
}

/** While a target is merged into the change, its commits are already in the worktree, but not part of the change. */
async function baseInMerge(
  found: Base,
  merged: string,
  targets: readonly string[],
  { history }: Position,
): Promise<Base> {
  const isIn = (commit: string, other: string) => other !== '' && history.isAncestor(commit, other)
  const inTargets = await Promise.all(targets.map((target) => isIn(merged, target)))
  return inTargets.includes(true) && (await isIn(found.base, merged)) ? { base: merged } : found
}

async function readPosition(worktree: string): Promise<Position> {
  const [head, branches] = await Promise.all([readHead(worktree), readBranches(worktree)])
  return { ...head, branches, history: new History(worktree) }
}

/** Memoized, since a check needs the same set for each worktree. */
const digest = oncePer((names: ReadonlySet<string>) =>
  createHash('sha1')
    .update([...names].sort().join('\n'))
    .digest('hex'),
)
