import { createHash } from 'node:crypto'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { Explanation, WhyAnswer } from '../../../common/records/explanations.ts'
import type { RiskSet } from '../../../common/records/risks.ts'
import type { CommentWalkEntry, WalkPlan, Walkthrough } from '../../../common/records/walkthrough.ts'
import type { StoryLine, StoryRole, StorySummary } from './story-records.ts'

declare const held: unique symbol

/** Names an entry of the cache that holds a `T`. */
export type CacheKey<T> = string & { readonly [held]?: T }

/** A text that was written last, the change that it is about, and the files that it tells of. */
export interface Earlier<T> {
  text: T
  change: string
  files: readonly string[]
}

// Each text begins with a name that carries a version: another prompt or format starts afresh. Diffs go in as they are, with
// their secrets. The "last" entries are those of `earlier.ts`.

/** The key of each kind of entry, made from exactly what its text is written from. */
export const keyOf = {
  /** What a model answered to these very words. */
  answer: (by: { server: string; model: string; opinion: string }, prompt: string): CacheKey<{ text: string }> =>
    join('answer', by.server, by.model, by.opinion, prompt),

  /** The line of this very diff; `diff` is whole. */
  fileLine: (fileModel: string, path: string, diff: string): CacheKey<StoryLine> => join('v4', fileModel, path, diff),
  lastFileLine: (fileModel: string, worktree: string, path: string): CacheKey<Earlier<StoryLine>> =>
    join('last-v2', fileModel, worktree, path),
  /** Repositories of one name share a folder. */
  fileRole: (fileModel: string, repo: string, path: string): CacheKey<StoryRole> =>
    join('role-v2', fileModel, repo, path),
  /** `lines` are the keys of all changed files' lines, in flow order. */
  summary: (model: string, lines: readonly CacheKey<StoryLine>[]): CacheKey<StorySummary> =>
    join('story-v4', model, lines.join()),
  lastSummary: (worktree: string): CacheKey<Earlier<StorySummary>> => join('latest-v3', worktree),

  /** Without a file, of the whole change. */
  explanation: (model: string, file: string | null, diffs: string): CacheKey<Explanation> =>
    join('explain-v1', model, file ?? '*', diffs),
  lastExplanation: (worktree: string, file: string | null): CacheKey<Earlier<Explanation>> =>
    join('explain-last-v2', worktree, file ?? '*'),
  /** `diff` is that of the changed file that this one uses. */
  impactLine: (fileModel: string, file: string, callSites: string, diff: string): CacheKey<{ text: string }> =>
    join('impact-v2', fileModel, file, callSites, diff),
  why: (of: {
    brief: boolean
    model: string
    file: string
    from: number
    to: number
    diff: string
    selected: string
  }): CacheKey<WhyAnswer> =>
    join('why-v1', ...(of.brief ? ['brief'] : []), of.model, of.file, of.from, of.to, of.diff, of.selected),

  walkPlan: (model: string, worktree: string): CacheKey<Earlier<WalkPlan>> => join('walk-plan-v3', model, worktree),
  walkthrough: (model: string, diffs: string): CacheKey<Walkthrough> => join('walk-v2', model, diffs),
  /** Of a part of the plan, by its title, or of the whole change. */
  lastWalkthrough: (worktree: string, part?: string): CacheKey<Earlier<Walkthrough>> =>
    join('walk-last-v2', worktree, ...(part === undefined ? [] : [part])),
  /** `at` is the time of the answer that is walked through. */
  commentWalk: (model: string, comment: string, at: string, diffs: string): CacheKey<Walkthrough> =>
    join('cwalk-v2', model, comment, at, diffs),
  commentWalks: (worktree: string): CacheKey<CommentWalkEntry[]> => join('cwalk-index', worktree),

  /** Of the files' whole hunks, so that any edit counts, however far down a long file. */
  risks: (
    riskModel: string,
    prompts: object,
    files: Iterable<readonly [path: string, hunks: readonly DiffHunk[]]>,
  ): CacheKey<RiskSet> => hashAll(riskPieces(riskModel, prompts, files)),
  lastRisks: (worktree: string, part?: string): CacheKey<Earlier<RiskSet>> =>
    join('risks-last-v2', worktree, ...(part === undefined ? [] : [part])),
  /** Of the whole change, whatever parts it was reviewed in. */
  lastOfAllRisks: (worktree: string): CacheKey<Earlier<RiskSet>> => join('risks-all-last', worktree),
}

/** The first 24 hexadecimal digits of a text's SHA-256. */
export const hash = (text: string): string => hashAll([text])

const join = (...fields: (string | number)[]) => hash(fields.join('|'))

/** One piece after the other: the hunks of a long change together would be more than a string can hold. */
function* riskPieces(
  model: string,
  prompts: object,
  files: Iterable<readonly [string, readonly DiffHunk[]]>,
): Generator<string> {
  yield ['risks-v3', model, '', '', JSON.stringify(prompts), ''].join('|')
  let between = ''
  for (const [path, hunks] of files) {
    yield `${between}${path}\n${JSON.stringify(hunks)}`
    between = '\n'
  }
}

function hashAll(pieces: Iterable<string>): string {
  const digest = createHash('sha256')
  for (const piece of pieces) digest.update(piece)
  return digest.digest('hex').slice(0, 24)
}
