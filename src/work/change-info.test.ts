import { expect, test } from 'vitest'
import type { PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './change/worktree-session.ts'
import { changeInfo } from './change-info.ts'

const merged: PrInfo = { number: 1, title: 'Pay later', url: '', state: 'MERGED', draft: false, closedAt: 5 }

test.each([
  ['a merged pull request stands for the work that it held', 4, merged],
  ['what was written on its branch later is new work', 6, null],
])('%s', (_case, touchedAt, pr) => {
  const change = { head: '', touchedAt } as WorktreeSession
  expect(changeInfo(change, { pr: merged, agents: [], older: false }).pr).toEqual(pr)
})
