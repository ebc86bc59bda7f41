import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { attempt } from '../../../common/attempt.ts'
import { once } from '../../../common/once.ts'
import { readNumstat } from '../../git/changes/numstat.ts'
import {
  type Ignored,
  readStatus,
  readStatusAndIgnored,
  type StatusEntry,
  withNewStatus,
} from '../../git/changes/status.ts'
import { readBranches } from '../../git/history/branches.ts'
import { History } from '../../git/history/history.ts'
import { mainBranch } from '../../git/history/main-branch.ts'
import { readRenames } from '../../git/history/reflog.ts'
import { branchRef, originRef } from '../../git/history/refs.ts'
import { listWorktrees, type Worktree } from '../../git/worktree/worktrees.ts'
import { type BaseChoice, shownBranches } from '../bases/base-choice.ts'
import { commitAt, type Position } from '../bases/base-finder.ts'
import type { Bases } from '../bases/bases.ts'
import type { WorktreeSession } from '../change/worktree-session.ts'
import { type Edit, editsOfWork, timesOf, workKeyOf } from './edits.ts'

/** Shared by all worktrees of a repository. */
export interface RepoFacts {
  repo: string
  main: string
  worktrees: Worktree[]
  /** Commit ids by full ref. */
  branches: ReadonlyMap<string, string>
  /** Unmerged branches that a change may be stacked on: checked out in a worktree, or pushed. */
  stackable: ReadonlySet<string>
  history: History
  /** Returns the current names of renamed branches, by each earlier name. */
  renames(): Promise<ReadonlyMap<string, string>>
}

export interface WorkFacts {
  /** The part that the list of changes shows. */
  shown: Pick<
    WorktreeSession,
    | 'base'
    | 'stackedOn'
    | 'target'
    | 'changed'
    | 'ahead'
    | 'behind'
    | 'active'
    | 'head'
    | 'touchedAt'
    | 'committedAt'
    | 'subjects'
    | 'workKey'
  >
  edits: Edit[]
  /** Undefined before the first analysis, which doesn't need it. */
  stat?: Map<string, string>
  statKey: string
}

interface Edited {
  position: Position
  base: string
  /** The unmerged branch that the change is stacked on. */
  parent?: string
  edits: Edit[]
  ignored?: Ignored
}

type Known = Pick<WorktreeSession, 'version' | 'stat' | 'statKey'>

const ORIGIN = originRef('')
/** Enough to name a change. */
const MOST_SUBJECTS = 100

/** `known` are the facts from an earlier call. */
export async function readRepo(repo: string, known?: RepoFacts): Promise<RepoFacts> {
  const [worktrees, branches] = await Promise.all([listWorktrees(repo), readBranches(repo)])
  const named = await mainBranch(repo, branches)
  // In a repository without commits, the checked-out branch will be the main branch.
  const main = (branches.size === 0 && worktrees[0]?.branch) || named
  const pushed = [...branches.keys()].flatMap((ref) => (ref.startsWith(ORIGIN) ? [ref.slice(ORIGIN.length)] : []))
  const stackable = new Set([...worktrees.flatMap(({ branch }) => branch ?? []), ...pushed])
  stackable.delete(main)
  const history = historyOf({ repo, main, worktrees, branches }, known)
  return { repo, main, worktrees, branches, stackable, history, renames: once(() => readRenames(repo, branches)) }
}

type Heads = Pick<RepoFacts, 'repo' | 'main' | 'worktrees' | 'branches'>

/** `known` are the heads that have been compared already. */
function historyOf(facts: Heads, known?: Heads): History {
  const mainsIn = ({ main, branches }: Heads) =>
    [branchRef(main), originRef(main)].flatMap((ref) => branches.get(ref) ?? [])
  const headsIn = ({ worktrees }: Heads) => worktrees.flatMap(({ head = '' }) => commitIn(head) || [])
  const mains = mainsIn(facts)
  const isRead = known && mainsIn(known).join() === mains.join()
  const read = new Set(isRead ? headsIn(known) : mains)
  return new History(
    facts.repo,
    [...new Set(headsIn(facts))].filter((head) => !read.has(head)),
    mains,
  )
}

/** Whether a worktree at an unchanged commit has the same edits as before. Runs a single git command. */
export async function isUnchanged({ path, head = '' }: Worktree, { base, statKey }: WorktreeSession): Promise<boolean> {
  return statKey === statKeyOf(commitIn(head), base, (await readEdits(path)).edits)
}

/** Git lists a commit id of zeros for a repository without commits. */
const commitIn = (listed: string) => (/^0*$/.test(listed) ? '' : listed)

/** An earlier result of `findEdits`, and the files and folders that may have changed since. */
export interface EarlierEdits {
  entries: readonly StatusEntry[]
  changedPaths: readonly string[]
}

/**
 * Finds the base of a change and its uncommitted files, and what git ignores if `withIgnored`. With `earlier`, git checks
 * only the files that have changed since. A file that was edited before then counts as edited, even if it has its old
 * content again.
 */
export async function findEdits(
  { branches, stackable, history }: RepoFacts,
  { path, head = '', branch }: Worktree,
  choice: BaseChoice,
  bases: Bases,
  { withIgnored = false, earlier }: { withIgnored?: boolean; earlier?: EarlierEdits },
): Promise<Edited> {
  const position: Position = { head: commitIn(head), branch, branches, history }
  const [{ base, stackedOn }, found] = await Promise.all([
    choice.targets.length > 0
      ? bases.baseOf(path, choice.targets, choice.refine ? stackable : undefined, choice.refine, position)
      : { base: 'HEAD', stackedOn: undefined },
    earlier ? readNewEdits(path, earlier) : readEdits(path, withIgnored),
  ])
  return { position, base, parent: stackedOn, ...found }
}

/** Reads the commits of a change and counts its lines. `known` is the result of the previous check. */
export async function readWork(
  { main }: RepoFacts,
  { path, head: listed = '' }: Worktree,
  choice: BaseChoice,
  { position, base, parent, edits }: Edited,
  known?: Known,
): Promise<WorkFacts> {
  const { head } = position
  const statKey = statKeyOf(head, base, edits)
  const [commits, stat] = await Promise.all([
    readCommits(position, base, choice.named ?? parent ?? main),
    known?.version ? readStat(path, head, base, statKey, known) : undefined,
  ])
  const edited = editsOfWork(edits)
  const touchedAt = edited.reduce((latest, edit) => Math.max(latest, edit.editedAt), commits.committedAt)
  return {
    shown: {
      base,
      ...shownBranches(choice, main, parent),
      changed: edited.length,
      ahead: commits.ahead,
      behind: commits.behind,
      active: edited.length > 0 || commits.ahead > 0,
      head: listed,
      touchedAt: touchedAt || undefined,
      committedAt: commits.committedAt || undefined,
      subjects: commits.subjects,
      workKey: workKeyOf(listed, edits),
    },
    edits,
    stat,
    statKey,
  }
}

async function readEdits(worktree: string, withIgnored = false): Promise<Pick<Edited, 'edits' | 'ignored'>> {
  const { entries, ignored } = withIgnored
    ? await readStatusAndIgnored(worktree)
    : { entries: await readStatus(worktree), ignored: undefined }
  return { edits: asEdits(worktree, entries), ignored }
}

async function readNewEdits(worktree: string, { entries, changedPaths }: EarlierEdits): Promise<Pick<Edited, 'edits'>> {
  const edited = new Set(entries.flatMap(({ code, path }) => (/^(?:.M|\?\?)$/.test(code) ? path : [])))
  const isFile = (path: string) => attempt(() => lstatSync(join(worktree, path)))?.isFile()
  const unknown = changedPaths.filter((path) => !edited.has(path) || !isFile(path))
  const changed = unknown.length > 0 ? await readStatus(worktree, unknown) : []
  return { edits: asEdits(worktree, withNewStatus(entries, unknown, changed)) }
}

function asEdits(worktree: string, entries: readonly StatusEntry[]): Edit[] {
  // Git lists nested worktrees and repositories as folders. They have changes of their own.
  return entries.filter(({ path }) => !path.endsWith('/')).map((entry) => asEdit(worktree, entry))
}

function asEdit(worktree: string, entry: StatusEntry): Edit {
  // A file that is deleted or not accessible must not fail the whole check.
  const { mtimeMs = 0, ctimeMs = 0 } = attempt(() => lstatSync(join(worktree, entry.path))) ?? {}
  return { ...entry, editedAt: mtimeMs, changedAt: ctimeMs }
}

async function readCommits(position: Position, base: string, target: string) {
  if (base === 'HEAD') return { ahead: 0, behind: 0, committedAt: 0 }
  const { head, history } = position
  // The target may only exist on origin, although its name is shown without "origin/".
  const targetAt = commitAt(position, target) ?? commitAt(position, `origin/${target}`)
  const [ahead, behind] = await Promise.all([
    history.count(base, head),
    targetAt && targetAt !== base ? history.count(head, targetAt) : 0,
  ])
  const log = ahead > 0 ? await history.between(base, head) : []
  const subjects = log
    .toReversed()
    .flatMap(({ subject }) => subject || [])
    .slice(0, MOST_SUBJECTS)
  return { ahead, behind, committedAt: log[0]?.committedAt ?? 0, ...(subjects.length > 0 && { subjects }) }
}

const statKeyOf = (head: string, base: string, edits: readonly Edit[]) =>
  [head, base, ...edits.map((edit) => `${edit.code} ${timesOf(edit)} ${edit.path}`)].join('\0')

/** Counting lines is as slow as a diff, so reuse the counts while nothing has changed. */
async function readStat(worktree: string, head: string, base: string, statKey: string, known: Known) {
  if (known.stat && known.statKey === statKey) return known.stat
  // Without a commit there is nothing to compare with.
  return head ? readNumstat(worktree, base) : new Map<string, string>()
}
