import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import type { Comment, CommentTurn } from '../../../common/records/comments.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { CommentWalk, CommentWalkEntry, Walkthrough } from '../../../common/records/walkthrough.ts'
import { safeStart } from '../../base/secrets.ts'
import { home } from '../../base/state/home.ts'
import { baseSnapshot } from '../../comments/worktree-snapshots.ts'
import { diffFiles, NO_FILE } from '../../git/changes/diff-files.ts'
import { workingFile } from '../../git/files/working-files.ts'
import { cachedText, storeText } from '../cache/cache.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { markedPatches } from '../prompts/patches.ts'
import { section } from '../prompts/prompt.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { writeWalk } from './write-walk.ts'

const MOST_LISTED = 50
const LISTED_CHARS = 120
const SAID_CHARS = 4000

export interface CommentWalkOptions extends Pick<WriteOptions, 'repo' | 'worktree' | 'settings' | 'complete'> {
  /** The commit that the change is compared with. */
  base?: string
  comment: Comment
  /** Time of the answer to walk through. */
  turnAt: string
  generate: boolean
  force?: boolean
  onPartial?(walk: CommentWalk): void
}

/**
 * Walks through an agent's edits for one answer. Returns "missing" if their files are no longer stored, and null if
 * there are no edits, or no walkthrough and `generate` is off.
 */
export async function commentWalk(options: CommentWalkOptions): Promise<CommentWalk | 'missing' | null> {
  const { repo, worktree, comment, turnAt, settings, complete, generate, force, onPartial } = options
  const turn = comment.turns?.find(({ by, at }) => by === 'agent' && at === turnAt)
  const files = turn && (await changedFiles(options, turn))
  if (!turn || !files) return null
  if (files.some(({ before, after }) => !isKept(before) || !isKept(after))) return 'missing'

  const diffs = (await Promise.all(files.map((file) => diffOf(worktree, file)))).filter(({ hunks }) => hunks.length > 0)
  if (diffs.length === 0) return null
  const changedAgain = files.filter((file) => hasChanged(worktree, file)).map(({ path }) => path)
  const withDiffs = (walk: Walkthrough): CommentWalk => ({ ...walk, diffs, changedAgain })

  const order = diffs.map(({ path }) => path)
  const shown = { ...markedPatches(order, new Map(diffs.map(({ path, hunks }) => [path, hunks]))), order }
  const key = keyOf.commentWalk(settings.model, comment.id, turnAt, shown.raw)
  const known = force ? undefined : cachedText(repo, key)
  if (known || !generate) return known ? withDiffs(known) : null

  const { file, line } = comment.target ?? {}
  const place = file ? `${file}${line ? `:${line}` : ''}\n` : ''
  const walk = await writeWalk({
    settings: { ...settings, anew: force },
    complete,
    lead: LEAD,
    said: [
      section("The reviewer's comment", `${place}${safeStart(comment.text, SAID_CHARS)}`),
      section("The agent's answer", safeStart(turn.text, SAID_CHARS) || '(no note)'),
    ],
    shown,
    onPartial: onPartial && ((partial) => onPartial(withDiffs(partial))),
  })
  storeText(repo, key, walk)
  list(options, turn, walk)
  return withDiffs(walk)
}

/** Newest first. */
export const commentWalks = (repo: string, worktree: string): CommentWalkEntry[] =>
  cachedText(repo, keyOf.commentWalks(worktree)) ?? []

/** Must stay synchronous, or walkthroughs that end together could overwrite each other's entries. */
function list({ repo, worktree, comment }: CommentWalkOptions, turn: CommentTurn, { steps }: Walkthrough): void {
  const { id, text, target, delivered } = comment
  const entry: CommentWalkEntry = {
    id,
    at: turn.at,
    ...(target?.file && { file: target.file }),
    ...(target?.line && { line: target.line }),
    text: text.slice(0, LISTED_CHARS),
    agent: turn.name ?? delivered?.name ?? 'Agent',
    steps: steps.length,
  }
  const others = commentWalks(repo, worktree).filter((other) => other.id !== id || other.at !== turn.at)
  storeText(repo, keyOf.commentWalks(worktree), [entry, ...others].slice(0, MOST_LISTED))
}

/** A file before and after the answer, as hashes of its stored contents; '' if it didn't exist. */
interface Edited {
  path: string
  before: string
  after: string
}

async function changedFiles(
  { worktree, base }: CommentWalkOptions,
  { span }: CommentTurn,
): Promise<Edited[] | undefined> {
  if (!span) return undefined
  const files = await Promise.all(
    Object.entries(span.to).map(async ([path, after]) => {
      // Answers that an earlier version stored lack the files that were as in the base.
      const before = span.from[path] ?? (base ? await baseSnapshot(worktree, base, path) : '')
      return { path, before, after }
    }),
  )
  return files.filter(({ before, after }) => before !== after)
}

const isKept = (hash: string) => hash === '' || (/^[\da-f]{40}$/.test(hash) && existsSync(home('snapshots', hash)))

async function diffOf(worktree: string, { path, before, after }: Edited): Promise<{ path: string; hunks: DiffHunk[] }> {
  const fileOf = (hash: string) => (hash ? home('snapshots', hash) : NO_FILE)
  return { path, hunks: await diffFiles(worktree, fileOf(before), fileOf(after)) }
}

/** Whether the file was edited after the answer, or can't be read anymore. */
function hasChanged(worktree: string, { path, after }: Edited): boolean {
  if (after === '') return false
  const file = workingFile(worktree, path)
  return !file || createHash('sha1').update(readFileSync(file)).digest('hex') !== after
}

const LEAD = `A reviewer left a comment on a code change, and the coding agent answered it by editing code. Walk the reviewer through exactly what the agent changed for that comment, like a colleague who shows it on their screen. Write plain language. No hype, backticks only around code names.
Each changed area is marked [H<n>]; these are only the edits of that answer. Cover every area once, in the order given.
intro: one sentence under 200 characters that begins with "In short:" and says what the agent did about the comment.`
