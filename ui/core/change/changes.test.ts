import { expect, test } from 'vitest'
import type { PrInfo, WorkItem } from '../../../common/records/work.ts'
import { changeTitle, isLeftAside } from './changes.ts'

/** The fields that the title depends on. */
function change(more: Partial<WorkItem>): WorkItem {
  return { repo: 'shop', path: '/code/shop', branch: 'main', pr: null, ...more } as WorkItem
}

test.each<[title: string, from: Partial<WorkItem>]>([
  ['Drop the old routes', { pr: { title: 'fix(api)!: drop the old routes' } as PrInfo, subject: 'Something else' }],
  ['Fixes login', { review: { input: '#3', label: 'PR #3', title: 'Fixes login' }, subject: 'Something else' }],
  ['Feat:', { subject: 'Feat:' }],
  ['Detached · 3f2a', { branch: '(detached)', path: '/trees/3f2a/shop' }],
  ['Detached · spare', { branch: '(detached)', path: 'C:\\trees\\spare' }],
  ['release-2', { branch: 'release-2', onMain: true }],
  ['Add invoice pdf', { branch: 'feature/add-invoice-pdf-4f2a9c' }],
  ['Fix login abcd', { branch: 'agent/fix_login--abcd' }],
  ['Migrate 2024', { branch: 'migrate-2024' }],
  ['4f2a9c', { branch: '4f2a9c' }],
  ['--', { branch: '--' }],
])('returns the title "%s"', (title, from) => {
  expect(changeTitle(change(from))).toBe(title)
})

test.each<[string, boolean, Partial<WorkItem>]>([
  ['older work', true, { older: true }],
  ['older work with a question', false, { older: true, openAsks: 1 }],
  ['older work with an answer', false, { older: true, newAnswers: 1 }],
  ['recent work', false, {}],
])('decides whether to leave %s aside: %s', (_what, isLeft, more) => {
  expect(isLeftAside(change({ openAsks: 0, newAnswers: 0, ...more }))).toBe(isLeft)
})
