import { expect, test } from 'vitest'
import type { PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './session/worktree-session.ts'
import { workItem } from './work-item.ts'

const merged: PrInfo = { number: 1, title: 'Pay later', url: '', state: 'MERGED', draft: false, closedAt: 5 }

test.each([
  ['a merged pull request stands for the work that it held', 4, merged],
  ['what was written on its branch later is new work', 6, null],
])('%s', (_case, touchedAt, pr) => {
  const session = { head: '', touchedAt } as WorktreeSession
  expect(workItem(session, { pr: merged, agents: [], older: false }).pr).toEqual(pr)
})
