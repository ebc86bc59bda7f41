import type { PrInfo } from '../../../common/records/work.ts'
import { askGh, parseAnswer } from './gh.ts'

const FIELDS = 'number,title,url,state,isDraft,closedAt,reviewRequests,baseRefName'
const FRESH_MS = 5 * 60_000
const AT_ONCE = 4
const TIMEOUT_MS = 15_000

/** The pull requests of branches, looked up in the background. */
export class PullRequests {
  readonly #onChange: () => void
  /** By repository and branch. */
  readonly #found = new Map<string, { pr: PrInfo | null; at: number }>()
  readonly #running = new Set<string>()
  #login: Promise<string> | undefined

  constructor(onChange: () => void) {
    this.#onChange = onChange
  }

  /** What the latest lookup found; null when it found none. */
  of(repo: string, branch: string): PrInfo | null {
    return this.#found.get(keyOf(repo, branch))?.pr ?? null
  }

  /** Looks a branch up again, unless that was done a short while ago. */
  lookUp(repo: string, worktree: string, branch: string): void {
    const key = keyOf(repo, branch)
    const known = this.#found.get(key)
    const isFresh = known && performance.now() - known.at < FRESH_MS
    // Such a name would pass for an option.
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

/** Reads what the code host says of a pull request; `login` is the person's name there, '' when unknown. */
export function parsePr(text: string, login: string): PrInfo | null {
  const pr = parseAnswer(text)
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
