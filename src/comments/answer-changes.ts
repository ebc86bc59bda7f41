import type { ChangedFile, Comment, CommentTurn, WorktreeState } from '../../common/records/comments.ts'
import { readAhead } from '../base/read-ahead.ts'
import { changeComments, readComments, whenWritten } from './comment-file.ts'
import { agentSpokeLast } from './comment-rules.ts'
import {
  baseSnapshot,
  changesBetween,
  keepState,
  stateOf,
  workingSnapshot,
  worktreeState,
} from './worktree-snapshots.ts'

/** How many snapshots to create in parallel, each with its own git process. */
const AT_ONCE = 8

type Due = Comment & { turns: [CommentTurn, ...CommentTurn[]] }

interface Measured {
  changes: ChangedFile[]
  span?: CommentTurn['span']
}

/** Stores which files the agents' latest answers have changed since the comments were claimed or last answered. */
export async function noteChanges(worktree: string, base: string): Promise<void> {
  const due = readComments(worktree).filter(isDue)
  if (due.length === 0) return
  const now = await worktreeState(worktree, base)
  const measured = new Map<string, Measured>()
  // Comments that were claimed together have the same baseline, so compare with it only once.
  const since = new Map<string, Measured>()
  for (const comment of due) {
    const baseline = stateOf(comment.baseline)
    if (!baseline) continue
    const before = JSON.stringify(comment.baseline)
    const found = since.get(before) ?? (await measure(worktree, base, baseline, now))
    since.set(before, found)
    measured.set(turnOf(comment), found)
  }
  if (measured.size === 0) return
  const baseline = keepState(now)
  await whenWritten(worktree)
  changeComments(worktree, (comments) =>
    // There may be new replies in the meantime.
    comments.filter(isDue).flatMap((comment) => {
      const found = measured.get(turnOf(comment))
      if (!found) return []
      const turns = [...comment.turns.slice(0, -1), { ...comment.turns.at(-1)!, ...found }]
      return [{ ...comment, turns, baseline }]
    }),
  )
}

function isDue(comment: Comment): comment is Due {
  return !!comment.baseline && agentSpokeLast(comment) && !comment.turns?.at(-1)?.changes
}

function turnOf({ id, turns }: Due): string {
  return `${id} ${turns.at(-1)?.at}`
}

async function measure(worktree: string, base: string, before: WorktreeState, now: WorktreeState): Promise<Measured> {
  const changes = await changesBetween(worktree, base, before, now)
  if (changes.length === 0) return { changes }
  const files = changes.map(({ file }) => file)
  // A file that is missing in a state was the same as in the base, or didn't exist.
  const from = await hashes(files, async (file) => before[file] ?? (await baseSnapshot(worktree, base, file)))
  const to = await hashes(files, async (file) => now[file] ?? (await workingSnapshot(worktree, file)))
  return { changes, span: { from, to } }
}

async function hashes(files: readonly string[], hash: (file: string) => Promise<string>): Promise<WorktreeState> {
  const found: [string, string][] = []
  for await (const entry of readAhead(files, AT_ONCE, hash)) found.push(entry)
  return Object.fromEntries(found)
}
