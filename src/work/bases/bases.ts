import { createHash } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { asObject } from '../../../common/json-values.ts'
import type { BaseOption } from '../../../common/records/work.ts'
import { realPath } from '../../base/files/paths.ts'
import { oncePer } from '../../base/once.ts'
import { home } from '../../base/state/home.ts'
import { changeJson, readJson } from '../../base/state/json-file.ts'
import { countCommits, mergeBase } from '../../git/history/ancestry.ts'
import { readBranches, unmergedBranches } from '../../git/history/branches.ts'
import { readHead } from '../../git/history/head.ts'
import { mainBranch } from '../../git/history/main-branch.ts'
import { shortRef } from '../../git/history/refs.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'
import { type Base, commitAt, findBase, type Position, plainName } from './base-finder.ts'

// The key stays the same when a branch moves that the work sits on, so a found base holds for so long only.
const KEPT_MS = 60_000
const MAX_OPTIONS = 12

/** What the person picked for the change of one branch: the next task comes to the same folder. */
interface Pick {
  ref: string
  branch?: string
}

/** Real paths of worktrees, with the pick of each. Earlier versions kept its ref alone. */
type Picks = Record<string, unknown>

const picksFile = () => home('bases.json')

/** Works out what each change is compared with, and keeps the bases that the person picked. */
export class Bases {
  readonly #persist: boolean
  readonly #picks = new Map<string, Pick>()
  readonly #found = new Map<string, { key: string; at: number; result: Base }>()

  constructor({ persist }: { persist: boolean }) {
    this.#persist = persist
    if (!persist) return
    for (const [path, kept] of Object.entries(readJson<Picks>(picksFile(), {}))) {
      const { ref, branch } = typeof kept === 'string' ? { ref: kept } : asObject(kept)
      if (typeof ref === 'string') this.#picks.set(path, { ref, ...(typeof branch === 'string' && { branch }) })
    }
  }

  /** What `findBase` finds; asked again when HEAD, the branch or a target moves, and each minute. */
  async baseOf(
    worktree: string,
    targets: readonly string[],
    stackable: ReadonlySet<string> = new Set(),
    cutPoint = false,
    position?: Position,
  ): Promise<Base> {
    const at = position ?? (await readPosition(worktree))
    const commits = targets.map((target) => commitAt(at, target) ?? '')
    const key = [at.head, at.branch, ...commits, digest(stackable), cutPoint].join(' ')
    const known = this.#found.get(worktree)
    if (known?.key === key && performance.now() - known.at < KEPT_MS) return known.result
    const result = await findBase(worktree, at, targets, stackable, cutPoint)
    this.#found.set(worktree, { key, at: performance.now(), result })
    return result
  }

  /** The ref that the person picked for what a worktree holds; during a rebase, say, it is on no branch. */
  picked(worktree: string, branch?: string): string | undefined {
    const pick = this.#picks.size > 0 ? this.#picks.get(realPath(worktree)) : undefined
    return pick && (!branch || !pick.branch || pick.branch === branch) ? pick.ref : undefined
  }

  /** Picks a worktree's base; null gives it back to the automatic choice. */
  pick(worktree: string, ref: string | null, branch?: string): void {
    const path = realpathSync(worktree)
    const pick = ref && { ref, branch }
    if (pick) this.#picks.set(path, pick)
    else this.#picks.delete(path)
    this.#found.delete(worktree)
    if (!this.#persist) return
    try {
      changeJson<Picks>(picksFile(), {}, ({ [path]: _before, ...others }) =>
        pick ? { ...others, [path]: pick } : others,
      )
    } catch {
      // The pick holds for this run all the same.
    }
  }

  /** The bases a person may pick for a change, fewest commits ahead first. */
  async options({ path, repo, branch }: WorktreeSession): Promise<BaseOption[]> {
    const position = await readPosition(path)
    const main = await mainBranch(repo, position.branches)
    const merged = commitAt(position, `origin/${main}`) ?? commitAt(position, main)
    const others = merged ? [...(await unmergedBranches(path, position.head, merged)).keys()].map(shortRef) : []
    const passedOver = [branch, `origin/${branch}`, 'origin/HEAD']
    const options = new Map<string, BaseOption>()
    for (const ref of [main, `origin/${main}`, ...others.filter((other) => !passedOver.includes(other))]) {
      const commit = commitAt(position, ref)
      const base = commit && (await mergeBase(path, position.head, commit))
      if (!base) continue
      // A branch and its pushed copy are one choice while the work left both at the same commit.
      const choice = `${plainName(ref)} ${base}`
      if (options.has(choice)) continue
      const label = ref === `origin/${main}` ? ref : plainName(ref)
      options.set(choice, { ref, label, ahead: await countCommits(path, base, position.head) })
      if (options.size === MAX_OPTIONS) break
    }
    return [...options.values()].sort((a, b) => a.ahead - b.ahead)
  }
}

async function readPosition(worktree: string): Promise<Position> {
  const [head, branches] = await Promise.all([readHead(worktree), readBranches(worktree)])
  return { ...head, branches }
}

/** A short text for a set of names. A round asks for that of the same set once for each worktree. */
const digest = oncePer((names: ReadonlySet<string>) =>
  createHash('sha1')
    .update([...names].sort().join('\n'))
    .digest('hex'),
)
