import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import { openSavedPage } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import type { Issue } from '../issues/issue.ts'
import { attentionItems, kindOf, nextItem } from './attention-items.ts'

function comment(file: string, line?: number, more: Partial<Comment> = {}): Comment {
  const id = `${file}${line}`
  return { id, text: 'Why?', target: { file, line }, status: 'open', createdAt: '2026-01-05T10:00:00.000Z', ...more }
}

test('orders issues and comments by file and line, answers first', () => {
  const order = ['b.ts', 'a.ts']
  const places = [9, 4].map((line) => ({ file: 'a.ts', line, code: '' }))
  const issue = { key: 'fetch', locations: places } as Issue
  const comments = [
    comment('a.ts', 4, { status: 'resolved', unseen: true }),
    comment('a.ts', 7, { status: 'resolved' }),
    comment('b.ts', 12),
    comment('b.ts'),
  ]
  const items = attentionItems(order, (file) => (file === 'a.ts' ? [issue] : []), comments)
  expect(items.map((item) => `${item.file}:${item.line} ${kindOf(item)}`)).toEqual([
    'b.ts:0 comment',
    'b.ts:12 comment',
    'a.ts:4 answer',
    'a.ts:4 issue',
  ])
  const from = (file: number, line: number, step: 1 | -1) => nextItem(items, order, { file, line }, step)?.line
  expect([from(0, -1, 1), from(0, 0, 1), from(0, 12, 1), from(1, 4, 1)]).toEqual([0, 12, 4, undefined])
  expect([from(0, -1, -1), from(1, 3, -1)]).toEqual([undefined, 12])
})

test('steps to broken files first, and continues after a comment on a whole file', async () => {
  const file = 'src/services/GiftCardService.ts'
  const page = await openSavedPage({ ...sampleChange(), comments: [comment(file), comment(file, 5)] })
  await page.keyboard.press('n')
  await page.locator('#phead').getByText('placeOrder.ts').waitFor()
  await page.keyboard.press('n')
  await page.locator('#phead').getByText('GiftCardService.ts').waitFor()
  await page.keyboard.press('Shift+N')
  await page.locator('#phead').getByText('placeOrder.ts').waitFor()
  await page.getByRole('button', { name: 'Step back' }).click()
  await page.locator('#pane .stop', { hasText: 'GiftCardService.ts' }).click()
  const next = page.getByRole('button', { name: 'Next', exact: true })
  await next.click()
  expect(await page.locator('.ln.cur').getAttribute('data-line')).toBe('1')
  await next.click()
  expect(await page.locator('.ln.cur').getAttribute('data-line')).toBe('5')
  await next.click()
  await page.getByText('No more issues or comments').waitFor()
})
