import { setTimeout as wait } from 'node:timers/promises'
import { save } from '../../../src/comments/comment-file.ts'
import { workList } from '../../../src/server/context/work-list.ts'
import { Workspace } from '../../../src/work/workspace.ts'
import type { BenchInput } from '../input/input.ts'
import type { Row } from '../input/row.ts'
import { commentsOf } from './comments-at-rest.ts'

const COMMENTS = commentsOf(200)

let known: Promise<Workspace> | undefined

async function track(input: BenchInput): Promise<Workspace> {
  const ws = new Workspace({ repos: [input.busy], persist: false })
  await ws.tick()
  await writeComments(input)
  ws.stop()
  return ws
}

async function writeComments({ worktrees }: BenchInput): Promise<void> {
  for (const folder of worktrees) save(folder, COMMENTS)
  // A file that was written just now is read again each time.
  await wait(200)
}

/** How long the list takes that a page gets with every event, in milliseconds. */
async function list(input: BenchInput): Promise<number> {
  known ??= track(input)
  const ws = await known
  const start = performance.now()
  workList(ws.list(), {
    answersSince: '2024-01-01T00:00:00.000Z',
    shown: () => true,
    isSendHeld: () => false,
    riskCounts: () => ({}),
    storyProgress: () => ({}),
  })
  return performance.now() - start
}

export const listAgain: Row = {
  name: 'the list of 40 changes with 200 comments each, asked again',
  measure: list,
  against: 'the first time',
  async unavoidable(input) {
    await writeComments(input)
    return list(input)
  },
}
