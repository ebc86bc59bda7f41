import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Comment } from '../../common/records/comments.ts'
import { file, readComments, save } from '../../src/comments/comment-file.ts'
import { waitingFor } from '../../src/comments/comment-rules.ts'
import { addProgress, readdress } from '../../src/comments/comments.ts'
import type { BenchInput } from './input.ts'
import type { Row } from './row.ts'

// One takes less than the clock can tell.
const ROUNDS = 500

/** What the engine's timers do every second or three while nobody writes anything. */
export const commentsAtRest: Row = {
  name: `${ROUNDS} rounds over the comments of 40 worktrees, 120 in each`,
  against: 'looking at the time of each file',
  async measure(input) {
    const folders = foldersOf(input)
    for (let round = 0; round < ROUNDS; round++) {
      for (const folder of folders) {
        readdress(folder, () => false)
        waitingFor(readComments(folder), 'claude:1')
        addProgress(folder, 'claude:1', [])
      }
    }
  },
  async unavoidable(input) {
    const files = foldersOf(input).map(file)
    for (let round = 0; round < ROUNDS; round++) for (const path of files) statSync(path)
  },
}

function foldersOf({ folder }: BenchInput): string[] {
  const folders = Array.from({ length: 40 }, (_, n) => join(folder, 'comments', `${n}`))
  for (const worktree of folders) if (!existsSync(file(worktree))) save(worktree, COMMENTS)
  return folders
}

const COMMENTS = Array.from(
  { length: 120 },
  (_, n): Comment => ({
    id: n.toString(16).padStart(6, '0'),
    text: 'Why is this needed here? '.repeat(40),
    target: { file: 'src/a.ts', line: n + 1, code: 'const next = value + 1\n'.repeat(20) },
    status: n < 5 ? 'open' : 'resolved',
    createdAt: '2024-01-01T00:00:00.000Z',
    delivered: { to: 'claude:1', name: 'Claude Code', at: '2024-01-01T00:00:01.000Z', via: 'end of step' },
    turns: [{ by: 'agent', text: 'It keeps the order. '.repeat(30), at: '2024-01-01T00:00:02.000Z', kind: 'reply' }],
  }),
)
