import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import type { CommentWalk, WalkStep, Walkthrough } from '../../../common/records/walkthrough.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'

const FILES = ['src/services/GiftCardService.ts', 'src/services/OrderService.ts', 'schema.graphql']

const step = (file: string): WalkStep => ({ file, hunks: [0], text: `Changes ${file}. It has to.` })

function walk(...files: string[]): Walkthrough {
  return { intro: 'Cards pay for orders.', steps: files.map(step), leftOut: 0, model: 'any/model', at: 1 }
}

const head = '#pane .walkhead'

test('shows a walkthrough while it is written, and resumes it after a visit to another change', async () => {
  const replies: object[] = [{ state: 'none' }]
  const { page, asked, answers } = await playEngine([workItem('a'), workItem('b')], {
    clock: true,
    answers: {
      '/api/walk-plan': { state: 'small' },
      '/api/walkthrough': (url: URL) => {
        if (url.searchParams.has('go')) replies[0] = { state: 'working' }
        return replies[0]
      },
      '/api/usage': { ok: true },
    },
  })
  const next = async (reply: object) => {
    replies[0] = reply
    await page.clock.runFor(1300)
  }
  const place = page.locator(`${head} .wnav .n`)
  await page.locator('#tourGo').waitFor()
  await page.getByRole('button', { name: 'Walk me through' }).click()
  await page.getByText('Writing the walkthrough… usually under 10s').waitFor()
  await expect.poll(() => asked).toContain('/api/walkthrough?s=a&go=1')

  await next({ state: 'working', walkthrough: walk(...FILES.slice(0, 2)) })
  await expect.poll(() => place.innerText()).toBe('1 / 2')
  await page.keyboard.press('End')
  await expect.poll(() => place.innerText()).toBe('2 / 2')

  await page.locator('[data-s="b"]').click()
  await page.getByRole('heading', { name: 'Change b' }).waitFor()
  await next({ state: 'ready', walkthrough: walk(...FILES) })
  await page.locator('[data-s="a"]').click()
  await page.getByRole('heading', { name: 'Change a' }).waitFor()
  await page.keyboard.press('w')
  await expect.poll(() => place.innerText()).toBe('2 / 3')

  await page.keyboard.press(']')
  await expect.poll(() => place.innerText()).toBe('3 / 3')
  await page.keyboard.press('ArrowRight')
  await page.getByText('That’s the change.').waitFor()
  expect(await page.locator('#tabs').innerText()).toContain('Walkthrough ✓')
  expect(await page.locator('#filesHead').innerText()).toContain('3 of 8 viewed')
  answers['/api/walkthrough'] = { state: 'ready', walkthrough: walk(...FILES) }
  await page.keyboard.press('Escape')
  // There is no tile after the end was reached.
  await page.locator('#pane .stop').first().waitFor()
  expect(await page.locator('#tourGo').count()).toBe(0)
})

test('forgets the walkthrough and the viewed files when the next change in the worktree starts', async () => {
  const { page, answers, tell } = await playEngine([workItem('a', { change: 'first' })], {
    answers: {
      '/api/walk-plan': { state: 'small' },
      '/api/walkthrough': { state: 'ready', walkthrough: walk(...FILES) },
    },
  })
  const tile = page.locator('#tourGo')
  await tile.click()
  await page.locator(`${head} .wnav .n`).getByText('1 / 3').waitFor()
  await page.keyboard.press('ArrowRight')
  // The first Escape closes the walkthrough, the second one its file.
  await page.keyboard.press('Escape')
  await page.locator(head).waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await expect.poll(() => tile.innerText()).toContain('Continue')

  const viewed = () => page.locator('#filesHead').innerText()
  await expect.poll(viewed).toContain('2 of 8 viewed')

  answers['/api/walkthrough'] = { state: 'none' }
  // In between, there is no change in the worktree.
  for (const changeId of [undefined, 'second']) {
    const changes = changeId ? [workItem('a', { change: changeId })] : []
    answers['/api/sessions'] = listReply(changes)
    await tell('sessions', changes)
  }
  await expect.poll(() => tile.innerText()).toContain('Start')
  await expect.poll(viewed).toContain('0 of 8 viewed')
})

test('lets the user open the files if AI texts are off', async () => {
  const off = { state: 'off' }
  const { page } = await playEngine([workItem('a')], {
    answers: { '/api/story': off, '/api/walk-plan': off, '/api/walkthrough': off },
  })
  await page.getByRole('button', { name: 'Walk me through' }).click()
  await page.getByRole('button', { name: 'Turn on AI summaries' }).waitFor()
  await page.locator('.wfiles').getByText('GiftCardService.ts').click()
  await page.locator('#pane .diff').waitFor()
})

test('can repeat a failed split, and offers the next part at the end of one', async () => {
  const parts = [
    { title: 'Cards', goal: 'Cards can be redeemed.', files: [FILES[0]!] },
    { title: 'Orders', goal: 'Orders keep a credit.', files: [FILES[1]!] },
  ]
  let plan: object = { state: 'none' }
  const attempts = [
    { state: 'error', error: 'The model is busy' },
    { state: 'ready', plan: { parts, smallEdits: [], model: 'any/model', at: 1 } },
  ]
  const { page } = await playEngine([workItem('a')], {
    answers: {
      '/api/walk-plan': (url: URL) => {
        if (url.searchParams.has('go')) plan = attempts.shift()!
        return plan
      },
      '/api/walkthrough': (url: URL) => {
        return { state: 'ready', walkthrough: walk(parts[Number(url.searchParams.get('part'))]!.files[0]!) }
      },
    },
  })
  await page.getByText('8 files · split by theme first').waitFor()
  await page.locator('#sessions').focus()
  await page.keyboard.press('w')
  const split = page.locator('#tourSplit')
  // After a shortcut, the button has the focus, so that Enter continues.
  await page.locator('#tourSplit:focus').waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('The model is busy').waitFor()
  await split.click()
  await page.getByRole('button', { name: 'Start: Cards' }).click()
  await page.locator(head, { hasText: '1 of 2' }).waitFor()
  // The map shows only this part.
  await page.locator('#crumbs', { hasText: 'Walkthrough 1 of 2' }).waitFor()
  await page.keyboard.press('End')
  await page.getByText('Done: Cards').waitFor()
  await page.getByRole('button', { name: 'Next: Orders' }).click()
  await page.locator(head, { hasText: '2 of 2' }).waitFor()
})

test('shows the edit of an answer as it was, and an error if the comment is gone', async () => {
  const at = '2026-01-05T10:00:00.123456Z'
  const turn = { by: 'agent' as const, name: 'Codex', text: 'Done', at, kind: 'reply' as const }
  const comment: Comment = {
    id: 'c1c1c1',
    text: 'Why not a credit?',
    target: { label: 'This change' },
    status: 'open',
    createdAt: at,
    source: { kind: 'message' },
    turns: [{ ...turn, changes: [{ file: 'old.ts', added: 1, removed: 1 }], span: { from: {}, to: {} } }],
  }
  const edit: CommentWalk = {
    ...walk('old.ts'),
    diffs: [{ path: 'old.ts', hunks: [hunk(3, 3, '-const credit = 0\n+const credit = 5')] }],
    changedAgain: ['src/old.ts'],
  }
  const { page, asked, answers } = await playEngine([workItem('a')], {
    answers: {
      '/api/comments': [comment],
      '/api/story': { state: 'ready', files: [] },
      '/api/comment-walks': { walks: [] },
      '/api/comment-walk': (url: URL) =>
        url.searchParams.has('go') ? { state: 'ready', walkthrough: edit } : { state: 'none' },
    },
  })
  await page.locator('#tabs').getByText('Agent').click()
  const link = page.getByText('Walk through ›')
  await link.click()
  await page.getByText('“Why not a credit?”').waitFor()
  await page.locator('#tourStart:enabled').waitFor()
  expect(asked).toContain(`/api/comment-walk?s=a&id=c1c1c1&at=${encodeURIComponent(at)}&go=1`)
  await page.keyboard.press('ArrowRight')
  await page.locator('.wedit', { hasText: 'before → after · Codex’s edit' }).waitFor()
  expect(await page.locator('.wedit .ln').allInnerTexts()).toHaveLength(2)
  await page.getByText('old.ts changed again after this answer').waitFor()

  await page.keyboard.press('Escape')
  delete answers['/api/comment-walk']
  await page.locator('#tabs').getByText('Agent').click()
  await link.click()
  await page.getByText('Not played').waitFor()
})
