import { expect, test } from 'vitest'
import type { PrInfo } from '../../../common/records/work.ts'
import { chooseBase, shownBranches } from './base-choice.ts'

const pr: PrInfo = { number: 1, title: 't', url: 'u', state: 'OPEN', draft: false, base: 'next' }
const review = { input: '1', label: 'PR #1', baseRef: 'next' }
const plain = { pr: null, onMain: false, main: 'main', exists: (ref: string) => ref !== 'gone' }

test.each([
  ['a branch picked by the user', { ...plain, picked: 'origin/mine', review, pr }, ['origin/mine'], 'mine', 'mine'],
  ['main picked by the user', { ...plain, picked: 'origin/main', pr }, ['origin/main'], undefined, 'main'],
  ['a picked branch that was deleted', { ...plain, picked: 'gone', pr }, ['origin/next'], 'next', 'next'],
  ['main checked out', { ...plain, onMain: true }, [], undefined, 'main'],
  ['a review', { ...plain, review, pr: null }, ['origin/next'], undefined, 'next'],
  ['an open pull request', { ...plain, pr }, ['origin/next'], 'next', 'next'],
  ['a merged pull request', { ...plain, pr: { ...pr, state: 'MERGED' } }, ['main', 'origin/main'], undefined, 'main'],
  ['a pull request into main', { ...plain, pr: { ...pr, base: 'main' } }, ['main', 'origin/main'], undefined, 'main'],
])('chooses the base with %s', (_, sources, targets, stackedOn, target) => {
  const choice = chooseBase(sources)
  expect(choice.targets).toEqual(targets)
  expect(shownBranches(choice, 'main')).toEqual({ stackedOn, target })
})

test('shows the unmerged branch that a change is stacked on as its parent', () => {
  expect(shownBranches(chooseBase(plain), 'main', 'parent')).toEqual({ stackedOn: 'parent', target: 'parent' })
})
