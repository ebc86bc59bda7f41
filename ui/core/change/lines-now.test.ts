import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { codexSession, listReply, workItem } from '../../../test/support/page/work-item.ts'

const FILE = 'src/services/GiftCardService.ts'
const START = '2026-01-05T10:00:00.000Z'

/** Replaces the lines of the new file. */
function changeWith(lines: readonly string[]) {
  const change = sampleChange()
  change.files.find(({ path }) => path === FILE)!.hunks = [hunk(0, 1, lines.map((line) => `+${line}`).join('\n'))]
  return change
}

/** Similar functions, too long to be drawn at once. */
const code = () => Array.from({ length: 90 }, (_, at) => [`function f${at}() {`, '  return null', '}', '']).flat()

function saidAt(id: string, line: number, more: Partial<Comment> = {}): Comment {
  const target = { file: FILE, line, code: code()[line - 1]! }
  return { id, text: `About ${id}`, target, status: 'open', createdAt: START, ...more }
}

test('keeps comments and drafts at their lines while an agent repeatedly edits the file', async () => {
  const question: Partial<Comment> = {
    status: 'resolved',
    source: { kind: 'ask', via: 'cli', questions: [{ text: 'Which?', options: [] }] },
    turns: [{ by: 'agent', name: 'Codex', text: 'Which?', at: START, kind: 'message' }],
  }
  const lines = code()
  // The engine keeps sending the original steps.
  const steps = ['schema.graphql', FILE].map((file) => ({ file, hunks: [0], text: `About ${file}` }))
  const walk = { intro: '', steps, leftOut: 0, model: 'm', at: 1 }
  const { page, answers, tell } = await playEngine([workItem('a', { agents: [codexSession()] })], {
    answers: {
      '/api/walk-plan': { state: 'small' },
      '/api/walkthrough': { state: 'ready', walkthrough: walk },
      '/api/analysis': { ...changeWith(lines), version: 1 },
      '/api/comments': [saidAt('reply', 202), saidAt('plain', 203), saidAt('ask', 121, question)],
      '/api/why': { state: 'ready', answer: { text: 'It is new.', model: 'm', at: 1 } },
    },
  })
  await page.getByRole('button', { name: 'Walk me through' }).click()
  const step = page.locator('.walkhead')
  await step.getByText('1 / 2').waitFor()
  await page.keyboard.press('ArrowRight')
  await step.getByText('2 / 2').waitFor()
  const row = (line: number) => page.locator(`#pane [data-ck="l:${line}"]`)
  await row(81).locator('.no').click()
  await page.keyboard.press('y')
  await page.getByText('It is new.').waitFor()
  await row(161).hover()
  await row(161).locator('.np').click()
  await page.locator('[data-cid=reply]').getByText('Reply in thread').click()
  await page.locator('[data-cid=ask]').getByText('Write an answer…').click()

  const edits: ((lines: string[]) => void)[] = [
    (now) => now.unshift("import a from 'a'"),
    (now) => now.splice(1, 0, ...Array.from({ length: 49 }, (_, at) => `import b${at}`)),
    (now) => now.splice(now.indexOf('function f30() {') + 1, 0, '  inside()'),
    (now) => now.push('function last() {', '  return null', '}'),
    (now) => now.splice(0, 30),
    (now) => now.splice(now.indexOf('function f10() {'), 4),
    (now) => now.splice(now.indexOf('function f45() {'), 4, 'function other() {', '  return null', '}', ''),
    (now) => now.splice(now.indexOf('function f60() {'), 8),
    (now) => now.splice(now.indexOf('function f21() {'), 0, 'function more() {', '  return null', '}', ''),
    (now) => now.splice(0, 20),
  ]
  const boxes = ['#rtext', '#ctext', '[data-answer]'].map((box) => page.locator(box))
  for (const [at, edit] of edits.entries()) {
    const box = boxes[at % 3]!
    await box.focus()
    await page.keyboard.press('End')
    await page.keyboard.type(`wo`)
    edit(lines)
    answers['/api/analysis'] = { ...changeWith(lines), version: at + 2 }
    answers['/api/walkthrough'] = { state: 'ready', walkthrough: { ...walk, stale: true } }
    await tell('analysis', { session: 'a', version: at + 2, reason: 'edited' })
    const last = lines.findLastIndex((line) => line.startsWith('function'))
    await row(last + 1)
      .getByText(lines[last]!)
      .waitFor()
    await page.keyboard.type('rd ')
  }

  expect(await Promise.all(boxes.map((box) => box.inputValue()))).toEqual([
    'word word word word ',
    'word word word ',
    'word word word ',
  ])
  const under = (card: string) =>
    page.locator('.below', { has: page.locator(card) }).evaluate((el) => {
      const above = el.previousElementSibling!
      return `${above.getAttribute('data-line')} ${above.querySelector('.c')!.textContent}`
    })
  const places = ['[data-cid=reply]', '[data-cid=plain]', '[data-cid=ask]', '.whycard', '#composer']
  const line = (text: string, more = 0) => `${lines.indexOf(text) + 1 + more} ${lines[lines.indexOf(text) + more]}`
  expect(await Promise.all(places.map(under))).toEqual([
    line('function f50() {', 1),
    line('function f50() {', 2),
    line('function f30() {'),
    line('function f20() {'),
    line('function f40() {'),
  ])
  expect(await page.locator('.outdated').count()).toBe(0)
  await step.getByText('2 / 2').waitFor()
})

test('marks a comment as outdated while its code is gone, even if another line has the same text', async () => {
  const lines = code()
  const { page, answers, tell } = await playEngine([workItem('a')], {
    answers: {
      '/api/analysis': { ...changeWith(lines), version: 1 },
      // The agent has added a line above since the comment was written.
      '/api/comments': [saidAt('null', 22), { ...saidAt('moved', 41), target: { ...saidAt('', 41).target, line: 40 } }],
    },
  })
  await page.locator('#ftree').getByText('GiftCardService.ts').click()
  const save = async (version: number) => {
    answers['/api/analysis'] = { ...changeWith(lines), version }
    await tell('analysis', { session: 'a', version, reason: 'edited' })
  }
  const under = (line: number, id: string) => page.locator(`[data-under="${line}"] [data-cid="${id}"]`)
  await under(22, 'null').waitFor()
  await under(41, 'moved').waitFor()
  lines[21] = '  throw new Error()'
  await save(2)
  await page.locator('.outdated [data-cid="null"]').waitFor()
  lines.splice(0, 4)
  lines[17] = '  return null'
  await save(3)
  await under(18, 'null').waitFor()
  await under(37, 'moved').waitFor()
})

test('keeps comments and drafts when a file is renamed', async () => {
  const { page, answers, tell } = await playEngine([workItem('a')])
  const [old, now] = ['src/services/OrderService.ts', 'src/orders.ts']
  const target = { file: old, line: 15, code: 'return Math.max(0, sum - order.credit)' }
  answers['/api/comments'] = [{ ...saidAt('there', 1), target }]
  await tell('comments', { session: 'a' })
  await page.locator('#ftree').getByText('OrderService.ts').click()
  await page.locator('[data-ck="l:14"] .c').click()
  await page.keyboard.press('c')
  await page.keyboard.type('wo')
  const after = sampleChange()
  Object.assign(after.files.find(({ path }) => path === old)!, { path: now, oldPath: old, status: 'renamed' })
  const node = after.nodes.find(({ id }) => id === `file:${old}`)!
  Object.assign(node, { id: `file:${now}`, file: now, label: 'orders.ts' })
  answers['/api/analysis'] = { ...after, version: 2 }
  await tell('analysis', { session: 'a', version: 2, reason: 'renamed' })
  await page.locator('#phead').getByText('orders.ts').waitFor()
  await page.keyboard.type('rd')
  expect(await page.locator('[data-under="14"] #ctext').inputValue()).toBe('word')
  expect(await page.locator('[data-under="15"] .place').innerText()).toBe('orders.ts:15')
})

test('keeps the text being written when its worktree is removed, and runs no shortcuts from it', async () => {
  const { page, tell, answers, asked } = await playEngine([workItem('a'), workItem('b')], { clock: true })
  // All pages of a test run share one clipboard.
  await page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => void Object.assign(globalThis, { copied: text })
  })
  await page.locator('#ftree').getByText('OrderService.ts').click()
  await page.locator('[data-ck="l:14"] .c').click()
  await page.keyboard.press('c')
  // Avoids a timeout on slow machines.
  await page.clock.pauseAt('2026-01-05T11:00:00Z')
  await page.keyboard.type('Please ')
  const left = [workItem('b')]
  answers['/api/sessions'] = listReply(left)
  await tell('sessions', left)
  await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
  await page.keyboard.type('walk me through it?')
  await page.locator('#toast').getByText('Change a has gone').waitFor()
  expect(await page.locator('[role=dialog]:visible, [role=menu]:visible, .walkhead').count()).toBe(0)
  expect(asked.filter((address) => address.startsWith('POST /api/comments'))).toEqual([])

  await page.clock.runFor(1100)
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.type('unsent')
  await page.keyboard.press('Enter')
  await page.locator('#toast').getByText('Copied').waitFor()
  expect(await page.evaluate('copied')).toBe('Please walk me through it?')
})
