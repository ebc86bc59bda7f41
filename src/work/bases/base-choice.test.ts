import { expect, test } from 'vitest'
import type { PrInfo } from '../../../common/records/work.ts'
import { chooseBase, shownBranches } from './base-choice.ts'

const pr: PrInfo = { number: 1, title: 't', url: 'u', state: 'OPEN', draft: false, base: 'next' }
const review = { input: '1', label: 'PR #1', baseRef: 'next' }
const plain = { pr: null, onMain: false, main: 'main', exists: (ref: string) => ref !== 'gone' }

test.each([
  ['the person', { ...plain, picked: 'origin/mine', review, pr }, ['origin/mine'], 'mine', 'mine'],
  ['the person, back to main', { ...plain, picked: 'origin/main', pr }, ['origin/main'], undefined, 'main'],
  ['what is left when a picked branch is gone', { ...plain, picked: 'gone', pr }, ['origin/next'], 'next', 'next'],
  ['the main branch', { ...plain, onMain: true }, [], undefined, 'main'],
  ['a review', { ...plain, review, pr: null }, ['origin/next'], undefined, 'next'],
  ['an open pull request', { ...plain, pr }, ['origin/next'], 'next', 'next'],
  ['a merged one', { ...plain, pr: { ...pr, state: 'MERGED' } }, ['main', 'origin/main'], undefined, 'main'],
  ['one into main', { ...plain, pr: { ...pr, base: 'main' } }, ['main', 'origin/main'], undefined, 'main'],
])('compared as told by %s', (_, sources, targets, stackedOn, target) => {
  const choice = chooseBase(sources)
  expect(choice.targets).toEqual(targets)
  expect(shownBranches(choice, 'main')).toEqual({ stackedOn, target })
})

test('an unmerged branch that the work sits on is shown as its parent', () => {
  expect(shownBranches(chooseBase(plain), 'main', 'parent')).toEqual({ stackedOn: 'parent', target: 'parent' })
})
