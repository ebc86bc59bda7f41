import { expect, test } from 'vitest'
import type { Comment, CommentRequest } from '../../../common/records/comments.ts'
import type { Risk, RiskMarkRequest, RisksReply } from '../../../common/records/risks.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { codexSession, workItem } from '../../../test/support/page/work-item.ts'

const ORDERS = 'src/services/OrderService.ts'
const CARDS = 'src/services/GiftCardService.ts'

function risk(key: string, more: Partial<Risk> = {}): Risk {
  const text = `When two people pay, \`${key}\` runs twice.`
  return {
    key,
    tier: 'must',
    kind: 'money',
    headline: `${key} twice`,
    text,
    cite: [],
    file: ORDERS,
    hunks: [0],
    ...more,
  }
}

function found(...risks: Risk[]): RisksReply {
  return { state: 'ready', risks: { risks, model: '', at: Date.parse('2026-01-05T10:00:00Z') }, marks: {} }
}

const agent = codexSession({ lastSeen: 1 })

test("shows two open risks and counts the others, and reverts marks that can't be saved", async () => {
  const risks = [risk('a'), risk('b'), risk('c'), risk('look', { tier: 'check', cite: [{ file: CARDS, line: 10 }] })]
  const { page, answers } = await playEngine([workItem('a')], {
    answers: { '/api/risks': found(...risks), '/api/risk-mark': { ok: true } },
  })
  const cards = page.locator('#pane .rcard')
  const more = page.getByText('+1 more before you merge')
  await more.waitFor()
  expect(await cards.count()).toBe(2)
  await cards.first().getByRole('button', { name: 'Mark checked' }).click()
  await more.waitFor({ state: 'detached' })
  expect(await page.locator('#pane .rfold').innerText()).toContain('a twice')
  expect(await page.locator('#stats').innerText()).toContain('2 before merge')

  await cards.first().getByRole('button', { name: 'Not a problem' }).click()
  await page.getByText('Marked not a problem').waitFor()
  await page.getByText('Not a problem (1) · Show').click()
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.poll(() => cards.count()).toBe(2)

  await page.route('**/api/risk-mark**', (route) => route.fulfill({ status: 500, json: { error: 'Full' } }))
  answers['/api/risks'] = found(...risks)
  await page.locator('.rrow [role=checkbox]').click()
  await page.getByText("Couldn't save that").waitFor()
  await expect.poll(() => page.locator('.rrow [role=checkbox]').getAttribute('aria-checked')).toBe('false')
})

test('asks an agent to fix a risk only once, and can undo the request', async () => {
  const sent: CommentRequest[] = []
  const comments: Comment[] = []
  const { page, asked, answers } = await playEngine([workItem('a', { agents: [agent] })], {
    answers: {
      '/api/risks': found(risk('a', { cite: [{ file: ORDERS, line: 14 }] })),
      '/api/comments': () => comments,
    },
  })
  let answer = () => {}
  const held = new Promise<void>((done) => (answer = done))
  await page.route('**/api/comments?**', async (route) => {
    if (route.request().method() !== 'POST') return route.fallback()
    const body: CommentRequest = route.request().postDataJSON()
    sent.push(body)
    await held
    const comment = { ...body, id: 'f1f1f1', status: 'open', createdAt: '2026-01-05T10:00:00.000Z' } as Comment
    comments.push(comment)
    return route.fulfill({ json: comment })
  })
  const fix = page.locator('[data-rfix]')
  await fix.click()
  await expect.poll(() => fix.isDisabled()).toBe(true)
  await fix.dispatchEvent('click')
  answer()
  await page.locator('.rfix', { hasText: 'Waiting for Codex' }).waitFor()
  expect(sent).toMatchObject([
    {
      text: `Quillo flagged: "When two people pay, \`a\` runs twice." at ${ORDERS}:14. Check it, and fix it if it is real.`,
      to: 'codex:1',
      target: {
        file: ORDERS,
        line: 14,
        nodeId: `file:${ORDERS}`,
        code: 'const sum = order.items.reduce((sum, item) => sum + item.price, 0)',
      },
    },
  ])
  answers['/api/comments/f1f1f1'] = { ok: true }
  comments.length = 0
  await page.getByRole('button', { name: 'Undo' }).click()
  await fix.waitFor()
  expect(asked).toContain('DELETE /api/comments/f1f1f1?s=a')
})

test('shows a risk above its line', async () => {
  const marks: RiskMarkRequest[] = []
  const { page } = await playEngine([workItem('a')], {
    answers: {
      '/api/risks': found(
        risk('late', {
          tier: 'check',
          file: CARDS,
          cite: [{ file: CARDS, line: 16 }],
          verify: 'Look at `markRedeemed`',
        }),
      ),
    },
  })
  await page.route('**/api/risk-mark**', (route) => {
    marks.push(route.request().postDataJSON())
    return route.fulfill({ json: { ok: true } })
  })
  await page.locator('.rrow [data-rgo]').click()
  const item = page.locator('#pane .diff [data-risk="late"]')
  await item.getByText('Look at markRedeemed').waitFor()
  const next = await item.evaluate((el) => (el.parentElement!.nextElementSibling as HTMLElement).dataset.line)
  expect(next).toBe('16')
  await item.getByRole('button', { name: 'Mark checked' }).click()
  await expect.poll(() => marks).toEqual([{ key: 'late', mark: 'checked' }])
  // Checked risks are collapsed.
  await item.getByText('Look at').waitFor({ state: 'detached' })
})
