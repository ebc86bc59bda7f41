import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { WorkTracker } from '../../../src/work/work-tracker.ts'
import { statusOf } from '../input/git-status.ts'
import type { BenchInput } from '../input/input.ts'
import type { Row } from '../input/row.ts'

/** A tracker that knows all worktrees, and has nothing left to do. */
let known: Promise<WorkTracker> | undefined

async function track({ busy }: BenchInput): Promise<WorkTracker> {
  const tracker = new WorkTracker({ repos: [busy], persist: false, pollMs: 1e9 })
  tracker.start()
  await tracker.whenChecked()
  await tracker.idle()
  return tracker
}

async function round(input: BenchInput): Promise<void> {
  known ??= track(input)
  await (await known).whenChecked()
}

export const idleRound: Row = {
  name: 'a check of 40 unchanged worktrees',
  measure: round,
  against: '`git status` in the same folders, four at a time',
  unavoidable: ({ busy, worktrees }) => statusOf([busy, ...worktrees]),
}

export const roundAfterEdit: Row = {
  name: 'a check after one edit',
  async measure(input) {
    appendFileSync(join(input.worktrees[20]!, 'task-20.ts'), '// More.\n')
    // Wait for the file event.
    await wait(100)
    const start = performance.now()
    await round(input)
    return performance.now() - start
  },
  against: 'a check of unchanged worktrees',
  unavoidable: round,
}
