import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import { playEngine } from '../../../test/support/page/page.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { answerNotice, waitingNotice } from './texts.ts'

const codex = { name: 'Codex' } as ReturnType<typeof workItem>['agents'][number]
const summary = { ...workItem('a').summary!, filesChanged: 3, violations: 1, toCheck: 1 }

test.each([
  [
    [workItem('cards', { summary, openAsks: 2, openComments: 1, agents: [codex] })],
    'Codex has 2 questions in cards',
    '3 files · 2 issues · 1 comment waiting',
  ],
  [[workItem('cards', { summary: null, openAsks: 1 })], 'Your agent has a question in cards', ''],
  [
    [workItem('cards', { summary: null, agents: [{ ...codex, asks: true }] })],
    'Codex asks in its terminal: Change cards',
    '',
  ],
  [[workItem('cards', { summary })], 'Review asked of you: Change cards', '3 files · 2 issues'],
  [[workItem('cards'), workItem('carts')], '2 changes waiting for you', 'cards, carts'],
])('describes waiting changes in a sentence: %#', (changes, title, body) => {
  expect(waitingNotice(changes)).toEqual({ title, body })
})

const turn = { by: 'agent', kind: 'reply', text: '', at: '', name: 'Codex' } as const
const comment = { id: 'c', text: '', target: { file: 'src/db.ts', line: 4 } } as Comment

test.each([
  [{ turn, text: 'Done' }, 'Codex replied', 'Done · db.ts:4'],
  [
    {
      turn: { ...turn, kind: 'resolve' as const, changes: [{ file: 'a', added: 1, removed: 0 }] },
      text: 'x'.repeat(81),
    },
    'Codex resolved your comment',
    `${'x'.repeat(79)}… · db.ts:4 · 1 file changed`,
  ],
  [
    { turn, text: 'Yes', comment: { ...comment, target: {}, source: { kind: 'message' as const } } },
    'Codex replied to your message',
    'Yes',
  ],
])('describes an answer with its location: %#', (answer, title, body) => {
  expect(answerNotice([{ change: workItem('a'), comment, ...answer }])).toEqual({ title, body })
})

test('notifies the desktop app of new events, but not of those in the open change', async () => {
  const open = workItem('open')
  const old = workItem('old', { version: 0, summary: null })
  const { page, tell, told, answers } = await playEngine([open, old], { desktop: true, clock: true })
  const notices = async () => (await told()).flatMap(([name, given]) => (name === 'notify' ? [given] : []))
  await page.getByRole('heading', { name: 'Change open', exact: true }).waitFor()
  await tell('sessions', [open, workItem('old')])
  await page.clock.runFor(25_000)

  const fresh = ['one', 'two', 'bad'].map((id) => workItem(id, { version: 0, summary: null }))
  await tell('sessions', [open, workItem('old'), ...fresh])
  const [one, two] = [workItem('one'), workItem('two')]
  const bad = { ...fresh[2]!, analysisError: 'No space left' }
  await tell('sessions', [open, workItem('old'), one, fresh[1]!, bad])
  expect(await notices()).toEqual([{ title: 'Couldn’t analyze Change bad', body: 'No space left', session: 'bad' }])
  await page.clock.runFor(5_000)
  await tell('sessions', [open, workItem('old'), one, two, bad])
  await page.clock.runFor(10_000)
  expect((await notices()).slice(1)).toEqual([{ title: '2 changes ready to review', body: 'one, two', session: 'one' }])

  // The first question on this page isn't announced, nor is any question of the open change.
  for (const openAsks of [1, 0, 1]) {
    await tell(
      'sessions',
      [open, one, two].map((change) => (change === two ? change : { ...change, openAsks })),
    )
  }
  await page.clock.runFor(10_000)
  expect((await notices()).slice(2)).toEqual([
    { title: 'Your agent has a question in one', body: '8 files', session: 'one' },
  ])
  // A question isn't announced as an answer.
  const at = '2026-01-05T10:00:00.000Z'
  const question: Comment = {
    ...comment,
    createdAt: at,
    status: 'resolved',
    unseen: true,
    source: { kind: 'ask', via: 'cli', questions: [{ text: 'Which?', options: [] }] },
    turns: [{ ...turn, kind: 'message', text: 'Which?', at }],
  }
  answers['/api/comments'] = [question]
  const asking = { ...two, openAsks: 1, newAnswers: 1 }
  await tell('sessions', [open, { ...one, openAsks: 1 }, asking])
  const later = async () => {
    await page.clock.runFor(10_000)
    return (await notices()).slice(3)
  }
  await expect.poll(later).toEqual([{ title: 'Your agent has a question in two', body: '8 files', session: 'two' }])
  // An agent that waits in its terminal is announced the first time, too, unless the user answers it soon.
  const agents = [{ ...codex, asks: true as const }]
  await tell('sessions', [open, workItem('old', { agents }), { ...bad, agents }])
  await page.clock.runFor(5_000)
  await tell('sessions', [open, workItem('old', { agents }), bad])
  await page.clock.runFor(10_000)
  const title = 'Codex asks in its terminal: Change old'
  expect((await notices()).slice(4)).toEqual([{ title, body: '8 files', session: 'old' }])
  expect((await told()).filter(([name]) => name === 'setBadge').map(([, count]) => count)).toEqual([0, 2, 0, 2, 1])
})
