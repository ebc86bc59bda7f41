import { expect, test } from 'vitest'
import type { PrInfo } from '../../common/records/work.ts'
import type { WorktreeSession } from './change/worktree-session.ts'
import { changeInfo, ownSubjects } from './change-info.ts'

const merged: PrInfo = { number: 1, title: 'Pay later', url: '', state: 'MERGED', draft: false, closedAt: 5 }

test.each<[string, Partial<WorktreeSession>, number | undefined, PrInfo | null]>([
  ['shows a merged pull request for the edits that it contained', { touchedAt: 4 }, undefined, merged],
  ['hides a merged pull request after later edits on its branch', { touchedAt: 6 }, undefined, null],
  ['hides a merged pull request after later commits', { touchedAt: 6, committedAt: 6 }, undefined, null],
  ['shows a merged pull request if a file next to its commits is touched', { touchedAt: 6, committedAt: 4 }, 4, merged],
  ['hides a merged pull request once an agent continues', { touchedAt: 6, committedAt: 4 }, 6, null],
])('%s', (_case, times, agentEditedAt, pr) => {
  const change = { head: '', ...times } as WorktreeSession
  expect(changeInfo(change, { pr: merged, agents: [], older: false, agentEditedAt }).pr).toEqual(pr)
})

test.each<[string, Record<string, string[]>, (string | undefined)[]]>([
  ['the commits of its parent', { parent: ['A'], child: ['A', 'B'] }, ['A', 'B']],
  ['a parent that has moved on', { parent: ['A', 'C'], child: ['A', 'B'] }, ['C', 'B']],
  ['the same commits as a branch', { '(detached)': ['A'], task: ['A'] }, [undefined, 'A']],
  ['no commits', { one: [], two: ['A'] }, [undefined, 'A']],
])('names a change with %s', (_, subjects, names) => {
  const changes = Object.entries(subjects).map(([id, own]) => ({ id, branch: id, repo: '/shop', subjects: own }))
  const found = ownSubjects(changes as unknown as WorktreeSession[])
  expect(changes.map(({ id }) => found.get(id))).toEqual(names)
})
