import { once } from '../../../common/once.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { git, IN_CHECKS } from '../run/run-git.ts'
import { COMMIT_FORMAT, type Commit, CommitGraph, parseCommits } from './commit-graph.ts'

/** How many commits to list, since a worktree may have a branch without a recent common ancestor. */
const MOST_COMMITS = 5000
const LIMIT = `--max-count=${MOST_COMMITS}`

/** Git's output, by repository and arguments. */
const answers = new LruCache<string>(8 * 1024 * 1024)

/**
 * Compares commits, which must be given by their full ids because the results are cached. `heads` are the commits of
 * worktrees that haven't been compared yet, `mains` those of the main branch and of its copy on origin. Their recent history
 * is read with two commands, instead of several for each worktree.
 */
export class History {
  readonly #repo: string
  readonly #graph: () => Promise<CommitGraph>

  constructor(repo: string, heads: readonly string[] = [], mains: readonly string[] = []) {
    this.#repo = repo
    // If this fails, git is asked for each answer.
    this.#graph = once(() => readGraph(repo, heads, mains).catch(() => new CommitGraph()))
  }

  /** Returns the latest common ancestor; '' if there is none. */
  async mergeBase(one: string, other: string): Promise<string> {
    if (one === other) return one
    return (await this.#ask(['merge-base', one, other], (graph) => graph.mergeBase(one, other))).trim()
  }

  async isAncestor(commit: string, of: string): Promise<boolean> {
    return (await this.mergeBase(of, commit)) === commit
  }

  /** Counts the commits of `to` that aren't in `from`. Returns 0 if git can't tell. */
  async count(from: string, to: string): Promise<number> {
    if (from === to) return 0
    const args = ['rev-list', '--count', `${from}..${to}`]
    return Number.parseInt(await this.#ask(args, (graph) => graph.between(from, to)?.length.toString()), 10) || 0
  }

  /** Returns the latest commits of `to` that aren't in `from`, the latest first. Returns none if git can't tell. */
  async between(from: string, to: string): Promise<Commit[]> {
    if (from === to) return []
    const linesIn = (graph: CommitGraph) => graph.between(from, to)?.map(({ line }) => line)
    return parseCommits(
      await this.#ask(['log', COMMIT_FORMAT, LIMIT, `${from}..${to}`], (graph) => linesIn(graph)?.join('\n')),
    ).commits
  }

  /** `find` returns the same as git, or undefined if the graph doesn't contain enough. */
  async #ask(args: readonly string[], find: (graph: CommitGraph) => string | undefined): Promise<string> {
    const name = JSON.stringify([this.#repo, ...args])
    const known = answers.get(name)
    if (known) return known
    const answer = find(await this.#graph()) ?? (await git(this.#repo, args, { ...IN_CHECKS, onFailure: 'no' }))
    // Don't cache an empty one: it may mean a failure.
    return answer && answers.keep(name, answer, answer.length)
  }
}

async function readGraph(repo: string, heads: readonly string[], mains: readonly string[]): Promise<CommitGraph> {
  if (heads.length === 0 || mains.length === 0) return new CommitGraph()
  // In this order, the list can be cut anywhere.
  const options = ['log', COMMIT_FORMAT, '--date-order', LIMIT]
  const read = async (...range: string[]) =>
    parseCommits(await git(repo, [...options, ...range], { ...IN_CHECKS, onFailure: 'no' }))
  const own = await read('--boundary', ...heads, '--not', ...mains)
  // Of several commits in the same second, the last one in the list may be an ancestor of the others.
  const [first] = own.edge.reverse().sort((a, b) => a.committedAt - b.committedAt)
  if (!first || own.commits.length === MOST_COMMITS) return new CommitGraph(own.commits)
  const { commits } = await read(...mains, '--not', ...first.parents)
  return new CommitGraph([...own.commits, ...commits], commits.length < MOST_COMMITS ? first.id : undefined)
}
