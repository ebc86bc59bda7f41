import { expect, test } from 'vitest'
import type { PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './change/worktree-session.ts'
import { changeInfo } from './change-info.ts'

const merged: PrInfo = { number: 1, title: 'Pay later', url: '', state: 'MERGED', draft: false, closedAt: 5 }

test.each([
  ['shows a merged pull request for the edits that it contained', 4, merged],
  ['hides a merged pull request after later edits on its branch', 6, null],
])('%s', (_case, touchedAt, pr) => {
  const change = { head: '', touchedAt } as WorktreeSession
  expect(changeInfo(change, { pr: merged, agents: [], older: false }).pr).toEqual(pr)
})
