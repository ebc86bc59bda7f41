import { createHash } from 'node:crypto'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { Explanation, WhyAnswer } from '../../../common/records/explanations.ts'
import type { RiskSet } from '../../../common/records/risks.ts'
import type { CommentWalkEntry, WalkPlan, Walkthrough } from '../../../common/records/walkthrough.ts'
import type { StoryLine, StoryRole, StorySummary } from './story-records.ts'

declare const held: unique symbol

/** The key of a cache entry that holds a `T`. */
export type CacheKey<T> = string & { readonly [held]?: T }

/** The latest text of its kind, with the name of its change and the files that it covers. */
export interface Earlier<T> {
  text: T
  change: string
  files: readonly string[]
}

// To invalidate entries after a change of a prompt or format, raise the version in their key. Diffs are passed in with
// their secrets, since only a hash is stored.

/** Most keys contain everything that the text depends on. Those of `Earlier` texts contain the worktree instead. */
export const keyOf = {
  /** The model's answer to exactly this prompt. */
  answer: (by: { server: string; model: string; opinion: string }, prompt: string): CacheKey<{ text: string }> =>
    join('answer', by.server, by.model, by.opinion, prompt),

  /** `diff` must not be shortened. */
  fileLine: (fileModel: string, path: string, diff: string): CacheKey<StoryLine> => join('v4', fileModel, path, diff),
  lastFileLine: (fileModel: string, worktree: string, path: string): CacheKey<Earlier<StoryLine>> =>
    join('last-v2', fileModel, worktree, path),
  /** Includes the repository, since those with the same name share a folder. */
  fileRole: (fileModel: string, repo: string, path: string): CacheKey<StoryRole> =>
    join('role-v2', fileModel, repo, path),
  /** `lines` are the keys of the lines about all changed files, in flow order. */
  summary: (model: string, lines: readonly CacheKey<StoryLine>[]): CacheKey<StorySummary> =>
    join('story-v4', model, lines.join()),
  lastSummary: (worktree: string): CacheKey<Earlier<StorySummary>> => join('latest-v3', worktree),

  /** `file` is null for the whole change. */
  explanation: (model: string, file: string | null, diffs: string): CacheKey<Explanation> =>
    join('explain-v1', model, file ?? '*', diffs),
  lastExplanation: (worktree: string, file: string | null): CacheKey<Earlier<Explanation>> =>
    join('explain-last-v2', worktree, file ?? '*'),
  /** `diff` is that of the changed file that `file` uses. */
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
  /** `part` is the title of a part of the walk plan. Without it, the key is for the whole change. */
  lastWalkthrough: (worktree: string, part?: string): CacheKey<Earlier<Walkthrough>> =>
    join('walk-last-v2', worktree, ...(part === undefined ? [] : [part])),
  /** `at` is the time of the answer that the walkthrough is about. */
  commentWalk: (model: string, comment: string, at: string, diffs: string): CacheKey<Walkthrough> =>
    join('cwalk-v2', model, comment, at, diffs),
  commentWalks: (worktree: string): CacheKey<CommentWalkEntry[]> => join('cwalk-index', worktree),

  /** Includes all hunks in full, so that any edit changes the key, even far down in a long file. */
  risks: (
    riskModel: string,
    prompts: object,
    files: Iterable<readonly [path: string, hunks: readonly DiffHunk[]]>,
  ): CacheKey<RiskSet> => hashAll(riskPieces(riskModel, prompts, files)),
  lastRisks: (worktree: string, part?: string): CacheKey<Earlier<RiskSet>> =>
    join('risks-last-v2', worktree, ...(part === undefined ? [] : [part])),
  /** For the whole change, even if it was reviewed in parts. */
  lastOfAllRisks: (worktree: string): CacheKey<Earlier<RiskSet>> => join('risks-all-last', worktree),
}

/** Returns the first 24 hexadecimal digits of a text's SHA-256. */
export const hash = (text: string): string => hashAll([text])

const join = (...fields: (string | number)[]) => hash(fields.join('|'))

/** Yields the text piece by piece, since the hunks of a long change can exceed the maximum length of a string. */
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
