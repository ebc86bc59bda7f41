import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { perAgent } from '../../../common/agent-kinds.ts'
import type { Comment, CommentRequest } from '../../../common/records/comments.ts'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { codexSession, listReply, workItem } from '../../../test/support/page/work-item.ts'

const ORDERS = 'src/services/OrderService.ts'
/** The time at which the fake clock starts. */
const START = '2026-01-05T10:00:00.000Z'
const later = (seconds: number) => new Date(Date.parse(START) + seconds * 1000).toISOString()

const codex = codexSession({ lastSeen: Date.parse(START) - 60_000 })

/** Opens the page with an engine that stores the comments of one change. */
async function playComments(comments: Comment[], { agents = [codex], clock = false } = {}) {
  const changes = [workItem('a', { agents }), workItem('b', { agents })]
  const posted: CommentRequest[] = []
  const hooks = perAgent((kind) => kind === 'codex' && agents.length > 0)
  const played = await playEngine(changes, {
    clock,
    answers: {
      '/api/sessions': listReply(changes, { hooks }),
      '/api/comments': (url: URL, sent?: CommentRequest) => {
        if (!sent) return url.searchParams.get('s') === 'a' ? comments : []
        posted.push(sent)
        const { text, target = {}, source } = sent
        comments.push({ id: `new${posted.length}`, text, target, status: 'open', createdAt: later(0), source })
        return comments.at(-1)
      },
    },
  })
  return { ...played, posted }
}

const openFile = (page: Page, name: string) => page.locator('#ftree').getByText(name).click()
const openChange = (page: Page, id: string) => page.locator(`#sessions [data-s=${id}]`).click()
const toast = (page: Page, text: string) => page.locator('#toast').getByText(text).waitFor()

test('keeps a draft at its line, and sends it once to its agent', async () => {
  const comments: Comment[] = []
  const { page, posted, answers, tell } = await playComments(comments)
  const accept = answers['/api/comments'] as (...given: unknown[]) => unknown
  const box = page.locator('#ctext')
  await openFile(page, 'OrderService.ts')
  await page.locator('[data-ck="l:14"] .c').click()
  await page.keyboard.press('c')
  await box.pressSequentially('Why not 0?')
  await openChange(page, 'b')
  await page.getByRole('heading', { name: 'Change b' }).waitFor()
  await openFile(page, 'OrderService.ts')
  await page.locator('[data-ck="l:14"] .c').click()
  await page.keyboard.press('c')
  expect(await box.inputValue()).toBe('')
  await openChange(page, 'a')
  await page.getByRole('heading', { name: 'Change a' }).waitFor()
  await openFile(page, 'OrderService.ts')
  await page.locator('[data-ck="l:14"] .c').click()
  await page.keyboard.press('c')
  expect(await box.inputValue()).toBe('Why not 0?')

  // An agent adds two lines above.
  const edited = sampleChange()
  const file = edited.files.find(({ path }) => path === ORDERS)!
  file.hunks = [hunk(2, 2, '+// One\n+// Two'), { ...file.hunks[0]!, newStart: 14 }]
  for (const line of file.hunks[1]!.lines) if (line.newNo) line.newNo += 2
  answers['/api/analysis'] = { ...edited, version: 2 }
  await tell('analysis', { session: 'a', version: 2, reason: 'edited' })
  await page.locator('[data-ck="l:16"].target').waitFor()
  expect(await page.locator('.composer').innerText()).toContain('about OrderService.ts:16')
  expect(await box.inputValue()).toBe('Why not 0?')

  // New cards above don't move the text field on the screen.
  await page.setViewportSize({ width: 1440, height: 500 })
  await page.locator('#pane').evaluate((pane) => (pane.scrollTop = 0))
  const top = async () => Math.round((await box.boundingBox())!.y)
  const before = await top()
  const above = {
    id: 'above',
    text: 'Round it',
    target: { file: ORDERS },
    status: 'open',
    createdAt: later(0),
  } as const
  comments.push(above)
  await tell('comments', { session: 'a' })
  await page.locator('#pane').getByText('Round it').waitFor({ state: 'attached' })
  expect(await top()).toBe(before)
  comments.pop()

  let answer = () => {}
  const held = new Promise<void>((resolve) => (answer = resolve))
  // The text can be sent again before the comments are reloaded.
  answers['/api/comments'] = (url: URL, sent?: unknown) =>
    sent ? Response.json({ error: 'The disk is full.' }, { status: 500 }) : held.then(() => accept(url))
  await box.press('ControlOrMeta+Enter')
  await toast(page, 'The disk is full.')
  expect(await box.inputValue()).toBe('Why not 0?')

  answers['/api/comments'] = (url: URL, sent?: unknown) => (sent ? held.then(() => accept(url, sent)) : accept(url))
  await box.press('ControlOrMeta+Enter')
  await box.press('ControlOrMeta+Enter')
  answer()
  await toast(page, 'Sent to the agent')
  await box.waitFor({ state: 'detached' })
  expect(posted).toEqual([
    {
      text: 'Why not 0?',
      target: {
        nodeId: `file:${ORDERS}`,
        label: 'OrderService.ts',
        file: ORDERS,
        line: 16,
        code: 'const sum = order.items.reduce((sum, item) => sum + item.price, 0)',
      },
      to: 'codex:1',
    },
  ])
  await page.locator('.below[data-under="16"] .tcard').getByText('Why not 0?').waitFor()
})

test('updates the delivery state by itself, and marks an answer as read after a moment', async () => {
  const target = { file: ORDERS, line: 14 }
  // Longer than the pane.
  const text = 'Why?\n\n'.repeat(60)
  // A little in the future, so that the test may take its time.
  const waiting: Comment = { id: 'c1', text, target, status: 'open', createdAt: later(300) }
  const { page, answers, asked, tell } = await playComments([waiting], { clock: true })
  await openFile(page, 'OrderService.ts')
  const card = page.locator('.tcard')
  await card.getByText('Sending to Codex…').waitFor()
  await page.clock.runFor(316_000)
  await card.getByText('Not sent yet').waitFor()

  const answer = { by: 'agent', name: 'Codex', text: 'It can’t be less.', at: later(320), kind: 'resolve' } as const
  const changes = [{ file: ORDERS, added: 1, removed: 0 }]
  const settled: Comment = { ...waiting, status: 'resolved', resolvedBy: 'agent', turns: [{ ...answer, changes }] }
  let seen = false
  answers['/api/comments'] = () => [{ ...settled, unseen: seen ? undefined : true }]
  answers['/api/comments/seen'] = () => {
    seen = true
    return { seen: 1 }
  }
  await page.clock.pauseAt(later(3600))
  await tell('comments', { session: 'a' })
  await card.locator('.fresh').getByText('It can’t be less.').waitFor()
  await page.locator('#ftree .cmark').getByText('✓').waitFor()
  await page.clock.runFor(3000)
  await card.locator('.fresh').scrollIntoViewIfNeeded()
  await page.clock.runFor(500)
  expect(asked).not.toContain('POST /api/comments/seen?s=a')
  // A busy browser is late to report what is in view.
  const news = async () => {
    await page.clock.runFor(1000)
    return page.locator('.fresh').count()
  }
  await expect.poll(news).toBe(0)
  expect(await page.locator('#ftree .cmark').count()).toBe(0)

  // It was read here, so it stays open until the user collapses it.
  await card.getByRole('button', { name: 'Collapse' }).click()
  const line = page.locator('.tline')
  expect(await line.innerText()).toMatch(/✓\s*Resolved · OrderService.ts:14 · It can’t be less.\s*1 file/)
  await line.click()
  await card.getByRole('button', { name: 'Changed 1 file' }).click()
  await card.locator('.stop').getByText('OrderService.ts').waitFor()
})

test('keeps the place in the list of messages or follows its end, and keeps the focus in a comment that folds', async () => {
  const comments = Array.from(
    { length: 30 },
    (_, at): Comment => ({
      id: `m${at}`,
      text: `Message ${at}`,
      target: {},
      status: 'open',
      createdAt: later(at),
      source: { kind: 'message' },
    }),
  )
  const { page, posted, answers, tell } = await playComments(comments)
  const list = page.locator('#atl')
  const place = () => list.evaluate((el) => [el.scrollTop, el.scrollHeight - el.clientHeight - el.scrollTop])
  await page.keyboard.press('ControlOrMeta+j')
  await list.getByText('Message 29').waitFor()
  expect((await place())[1]).toBeLessThan(1)
  await page.locator('#atext').fill('Next')
  await page.keyboard.press('ControlOrMeta+Enter')
  await list.getByText('Next').waitFor()
  expect(posted).toEqual([
    { text: 'Next', target: { label: 'This change' }, to: 'codex:1', source: { kind: 'message' } },
  ])
  await expect.poll(async () => (await place())[1]).toBeLessThan(1)
  expect(await page.locator('#atext').inputValue()).toBe('')

  await list.evaluate(async (el) => {
    const heard = new Promise((done) => el.addEventListener('scroll', done, { once: true }))
    el.scrollTo(0, 300)
    await heard
  })
  comments.push({ ...comments[0]!, id: 'm99', text: 'Late', createdAt: later(99) })
  await tell('comments', { session: 'a' })
  await list.getByText('Late').waitFor()
  expect((await place())[0]).toBe(300)

  answers['/api/comments/m99'] = () => Object.assign(comments.at(-1)!, { status: 'resolved' })
  for (const key of ['Escape', 'k', 'e']) await page.keyboard.press(key)
  await page.locator('.tline:focus').getByText('Late').waitFor()
})

test('keeps a text about one task from the agent of the next one in the same folder', async () => {
  const { page, answers, tell } = await playComments([])
  const begin = async (change: string) => {
    const changes = [workItem('a', { agents: [codex], change, subject: `Task ${change}` })]
    answers['/api/sessions'] = listReply(changes)
    await tell('sessions', changes)
    await page.getByRole('heading', { name: `Task ${change}` }).waitFor()
  }
  const box = page.locator('#ctext')
  const write = async () => {
    await page.locator('[data-ck="l:14"] .c').click()
    await page.keyboard.press('c')
  }
  await begin('one')
  await openFile(page, 'OrderService.ts')
  await write()
  await box.fill('Why not 0?')
  await begin('two')
  await toast(page, 'That change has gone · Search has your unsent text')
  expect(await box.count()).toBe(0)
  await write()
  expect(await box.inputValue()).toBe('')
  await begin('one')
  await write()
  expect(await box.inputValue()).toBe('Why not 0?')
})

test('sends a reply, and keeps what the user has written since', async () => {
  const answer = { by: 'agent', name: 'Codex', text: 'It can’t be less.', at: later(-30), kind: 'reply' } as const
  const comment: Comment = {
    id: 'c1',
    text: 'Why?',
    target: {},
    status: 'open',
    createdAt: later(-60),
    turns: [answer],
  }
  const { page, answers } = await playComments([comment])
  const sent: unknown[] = []
  let accept = () => {}
  answers['/api/comments/c1/reply'] = (_: URL, body: unknown) => {
    sent.push(body)
    return new Promise((resolve) => (accept = () => resolve(comment)))
  }
  await page.keyboard.press('ControlOrMeta+j')
  await page.getByRole('button', { name: 'Reply in thread' }).click()
  const box = page.locator('#rtext')
  await box.fill('Sure?')
  await box.press('ControlOrMeta+Enter')
  await expect.poll(() => sent).toEqual([{ text: 'Sure?' }])
  await box.fill('Sure? And 0?')
  accept()
  await page.locator('#rsend:enabled').waitFor()
  expect(await box.inputValue()).toBe('Sure? And 0?')
  await box.press('ControlOrMeta+Enter')
  await expect.poll(() => sent).toHaveLength(2)
  accept()
  await box.waitFor({ state: 'detached' })
})

test('sends waiting comments after a confirmation, and copies a message if there is no agent', async () => {
  const waiting: Comment = { id: 'c1', text: 'Why?', target: {}, status: 'open', createdAt: later(-60) }
  const { page, answers, asked } = await playComments([waiting])
  const send = 'POST /api/comments/send?s=a&to=codex%3A1'
  let answer = () => {}
  const held = new Promise<void>((resolve) => (answer = resolve))
  answers['/api/comments/send'] = () => held.then(() => ({ ok: true, count: 1 }))
  await page.locator('#changeMenuBtn').click()
  const button = page.locator('#changeMenu [data-send-now]')
  await button.click()
  await page.getByRole('alertdialog').getByText('Send the waiting comments to Codex now?').waitFor()
  await page.keyboard.press('Escape')
  expect(await page.getByRole('alertdialog').count()).toBe(0)
  await button.click()
  await page.getByLabel("Don't ask again").check()
  await page.getByRole('button', { name: 'Send now' }).click()
  await button.getByText('Sending…').waitFor()
  answer()
  await toast(page, 'Sent 1 comment to Codex')
  await button.click()
  await expect.poll(() => asked.filter((address) => address === send).length).toBe(2)

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  answers['/api/sessions'] = listReply([workItem('a')])
  await page.reload()
  await page.locator('#messageBtn').click()
  await page.locator('#atext').fill('Do it')
  await page.getByRole('button', { name: /^Copy/ }).click()
  await toast(page, 'Copied. Paste it into your agent.')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('Do it')
  expect(await page.locator('#atext').inputValue()).toBe('Do it')
})

test('sends answers once all questions have one, and restores dismissed questions', async () => {
  const options = ['Postgres', 'Redis'].map((label) => ({ label }))
  const ask = (id: string, questions: Extract<Comment['source'], { kind: 'ask' }>['questions']): Comment => ({
    id,
    text: '',
    target: {},
    status: 'resolved',
    createdAt: START,
    source: { kind: 'ask', via: 'cli', questions },
    turns: [{ by: 'agent', name: 'Codex', text: 'Where?', at: START, kind: 'message' }],
  })
  const one = ask('c1', [{ text: 'Where?', options }])
  const two = ask('c2', [
    { text: 'Which?', options },
    { text: 'Why?', options: [] },
  ])
  const { page, answers, asked } = await playComments([one, two])
  const sent: unknown[] = []
  const cards = page.locator('#pane .needs .tcard')
  const first = cards.first()
  answers['/api/comments/c1/answer'] = () => Response.json({ error: 'Already answered.' }, { status: 409 })
  await first.focus()
  // Only `2` may have an effect. The others would send the agent its own question.
  for (const key of ['e', 'r', '2']) await page.keyboard.press(key)
  await toast(page, 'Already answered')
  expect(asked.filter((address) => address.startsWith('POST /api/comments'))).toEqual([
    'POST /api/comments/c1/answer?s=a',
  ])

  answers['/api/comments/c2/answer'] = (_: URL, body: unknown) => {
    sent.push(body)
    two.turns!.push({ by: 'you', text: 'Redis', at: START, kind: 'message' })
    return two
  }
  const second = cards.nth(1)
  const button = second.getByRole('button', { name: /^Answer/ })
  await second.getByRole('radio', { name: 'Redis' }).click()
  expect(await button.isDisabled()).toBe(true)
  await second.getByRole('button', { name: 'Write an answer…' }).click()
  await page.keyboard.type('It is fast')
  expect(await button.isDisabled()).toBe(false)
  await page.keyboard.press('ControlOrMeta+Enter')
  await expect.poll(() => cards.count()).toBe(1)
  expect(sent).toEqual([{ answers: ['Redis', 'It is fast'] }])

  answers['/api/comments/c1/dismiss'] = (_: URL, { on }: { on: boolean }) => {
    Object.assign(one.source!, { dismissed: on ? { at: START } : undefined })
    return one
  }
  await first.getByRole('button', { name: 'Dismiss' }).click()
  await expect.poll(() => cards.count()).toBe(0)
  await page.locator('#toast').getByRole('button', { name: 'Undo' }).click()
  await first.getByRole('radio', { name: 'Postgres' }).waitFor()
})

test('keeps comments in an exported page, and creates a prompt from them', async () => {
  const page = await openSavedPage({ ...sampleChange(), comments: [] })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await openFile(page, 'OrderService.ts')
  await page.locator('[data-ck="l:14"] .c').click()
  await page.keyboard.press('c')
  await page.locator('#ctext').fill('Why not 0?')
  await page.getByRole('button', { name: /^Send/ }).click()
  await toast(page, 'Saved in this page')
  await page.locator('.tcard').getByText('Saved in this page').waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'Step back' }).click()
  await page.locator('#copyPrompt').click()
  await toast(page, 'Prompt copied. Paste it into your agent.')
  const prompt = await page.evaluate(() => navigator.clipboard.readText())
  expect(prompt.replace(/\[[\da-f]{6}\]/, '[id]')).toBe(`# Review comments

A reviewer left 1 comment on your uncommitted changes. Address each one, then mark it resolved with \`quillmap resolve <id> --note "what changed"\`.

## [id] ${ORDERS}:14
On: OrderService.ts
\`\`\`
const sum = order.items.reduce((sum, item) => sum + item.price, 0)
\`\`\`

Why not 0?
`)

  // Only the overview has a text field for the prompt.
  await openFile(page, 'OrderService.ts')
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('Not allowed'))
  })
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.type('copy comments')
  await page.keyboard.press('Enter')
  await toast(page, 'Select and copy the prompt below')
  expect(await page.evaluate(() => getSelection()!.toString())).toBe(prompt)
})
