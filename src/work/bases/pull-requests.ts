import { jsonIn, objectOrNone } from '../../../common/json-values.ts'
import type { PrInfo } from '../../../common/records/work.ts'
import { askGh } from './gh.ts'

const FIELDS = 'number,title,url,state,isDraft,closedAt,reviewRequests,baseRefName'
const FRESH_MS = 5 * 60_000
const AT_ONCE = 4
const TIMEOUT_MS = 15_000

/** Looks up the pull requests of branches in the background. */
export class PullRequests {
  readonly #onChange: () => void
  /** By repository and branch. */
  readonly #found = new Map<string, { pr: PrInfo | null; at: number }>()
  readonly #running = new Set<string>()
  #login: Promise<string> | undefined

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  /** Returns the result of the latest lookup, or null if there is none. */
  of(repo: string, branch: string): PrInfo | null {
    return this.#found.get(keyOf(repo, branch))?.pr ?? null
  }

  /** Starts a lookup, unless there is a recent result or too many are running. */
  lookUp(repo: string, worktree: string, branch: string): void {
    const key = keyOf(repo, branch)
    const known = this.#found.get(key)
    const isFresh = known && performance.now() - known.at < FRESH_MS
    // `gh` would read such a name as an option.
    if (isFresh || this.#running.has(key) || this.#running.size >= AT_ONCE || branch.startsWith('-')) return
    this.#running.add(key)
    void this.#ask(worktree, branch).then((pr) => {
      this.#running.delete(key)
      const before = JSON.stringify(this.of(repo, branch))
      this.#found.set(key, { pr, at: performance.now() })
      if (JSON.stringify(pr) !== before) this.#onChange()
    })
  }

  async #ask(worktree: string, branch: string): Promise<PrInfo | null> {
    this.#login ??= askGh(worktree, ['api', 'user', '--jq', '.login'], TIMEOUT_MS)
    const login = (await this.#login).trim()
    return parsePr(await askGh(worktree, ['pr', 'view', branch, '--json', FIELDS], TIMEOUT_MS), login)
  }
}

/** Parses the output of `gh pr view`. `login` is the user's name on GitHub, or '' if unknown. */
export function parsePr(text: string, login: string): PrInfo | null {
  const pr = objectOrNone(jsonIn(text))
  if (!pr) return null
  const requests = Array.isArray(pr.reviewRequests) ? (pr.reviewRequests as ({ login?: string } | null)[]) : []
  return {
    number: Number(pr.number),
    title: String(pr.title),
    url: String(pr.url),
    state: String(pr.state),
    draft: pr.isDraft === true,
    ...(typeof pr.closedAt === 'string' && { closedAt: Date.parse(pr.closedAt) }),
    ...(typeof pr.baseRefName === 'string' && pr.baseRefName && { base: pr.baseRefName }),
    ...(login && requests.some((request) => request?.login === login) && { reviewRequested: true as const }),
  }
}

const keyOf = (repo: string, branch: string) => `${repo}|${branch}`
