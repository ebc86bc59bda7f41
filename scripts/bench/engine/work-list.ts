import { setTimeout as wait } from 'node:timers/promises'
import { saveComments } from '../../../src/comments/comment-file.ts'
import { listedChanges } from '../../../src/server/context/listed-changes.ts'
import { WorkTracker } from '../../../src/work/work-tracker.ts'
import type { BenchInput } from '../input/input.ts'
import type { Row } from '../input/row.ts'
import { commentsOf } from './comments-at-rest.ts'

const COMMENTS = commentsOf(200)

let known: Promise<WorkTracker> | undefined

async function track(input: BenchInput): Promise<WorkTracker> {
  const tracker = new WorkTracker({ repos: [input.busy], persist: false })
  await tracker.tick()
  await writeComments(input)
  tracker.stop()
  return tracker
}

async function writeComments({ worktrees }: BenchInput): Promise<void> {
  for (const folder of worktrees) saveComments(folder, COMMENTS)
  // Files that have just been written aren't cached yet.
  await wait(200)
}

/** Returns how long it takes to create the list that pages receive with every event, in milliseconds. */
async function list(input: BenchInput): Promise<number> {
  known ??= track(input)
  const tracker = await known
  const start = performance.now()
  listedChanges(tracker.list(), {
    answersSince: '2024-01-01T00:00:00.000Z',
    agents: {
      isListed: () => true,
      isAsking: () => false,
      isSendHeld: () => false,
      sendFailure: () => undefined,
    },
    texts: { riskCounts: () => ({}), storyProgress: () => ({}) },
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
