import { expect, test } from 'vitest'
import { scratchFolder } from '../../test/support/scratch.ts'
import { loadComments } from './comment-file.ts'
import {
  add,
  answer,
  answeredElsewhere,
  ask,
  claim,
  dismissAsk,
  markSeen,
  remove,
  reply,
  setBaseline,
  share,
  unclaim,
  update,
} from './comments.ts'

const CLAUDE = { key: 'claude:1', name: 'Claude Code' }
const CODEX = { key: 'codex:1', name: 'Codex' }
const QUESTIONS = [{ text: 'Which?', options: [{ label: 'A' }] }]

test('a comment goes to one agent, is released if that fails, and keeps its replies', () => {
  const worktree = scratchFolder()
  const { id } = add(worktree, { text: 'Why?', target: { file: 'a.ts', line: 1 } })
  const first = claim(worktree, CLAUDE, 'end of step', { baseline: { 'a.ts': 'old' } })
  expect(first).toMatchObject([{ id, delivered: { to: CLAUDE.key, via: 'end of step' }, baseline: { 'a.ts': 'old' } }])
  expect(claim(worktree, CODEX, 'sent now')).toEqual([])

  unclaim(worktree, first)
  expect(loadComments(worktree)[0]?.baseline).toBeUndefined()
  const later = new Date(Date.parse(first[0]!.delivered!.at) + 1)
  while (new Date() < later);
  const second = claim(worktree, CODEX, 'sent now')
  // The first claim is outdated and must not affect the second one.
  unclaim(worktree, first)
  setBaseline(worktree, first, { 'a.ts': 'stale' })
  setBaseline(worktree, second, { 'a.ts': 'new' })
  expect(loadComments(worktree)).toMatchObject([{ delivered: { to: CODEX.key }, baseline: { 'a.ts': 'new' } }])

  reply(worktree, id, { by: 'agent', text: 'Because.' })
  unclaim(worktree, second)
  expect(loadComments(worktree)).toMatchObject([
    { status: 'open', delivered: { to: CODEX.key }, turns: [{ name: 'Codex' }] },
  ])
  expect([markSeen(worktree, [id]), markSeen(worktree, [id])]).toEqual([1, 0])
  update(worktree, id, { status: 'resolved', by: 'agent', note: ' Renamed it. ' })
  expect(loadComments(worktree)[0]?.turns?.map((turn) => turn.text)).toEqual(['Because.', 'Renamed it.'])

  remove(worktree, id)
  expect(loadComments(worktree)).toEqual([])
  expect(() => remove(worktree, id)).toThrow(`no comment ${id}`)
  expect(() => update(worktree, id, { seen: true })).toThrow(`no comment ${id}`)
})

test("stores an agent's question once, and sends the answer only to that agent", () => {
  const worktree = scratchFolder()
  const asked = { questions: QUESTIONS, via: 'codex', callId: 'call', to: CODEX.key } as const
  const { id } = ask(worktree, { ...asked, questions: QUESTIONS })
  expect(ask(worktree, { ...asked, questions: QUESTIONS }).id).toBe(id)
  expect(claim(worktree, CODEX, 'sent now')).toEqual([])
  dismissAsk(worktree, id, true)
  expect(dismissAsk(worktree, id, false).source).not.toHaveProperty('dismissed.at')

  expect(() => answer(worktree, id, [' '])).toThrow('empty answer')
  answer(worktree, id, [' A '])
  expect(answeredElsewhere(worktree, 'call', { at: '', text: '' })).toBeUndefined()
  expect(claim(worktree, CLAUDE, 'sent now')).toEqual([])
  expect(claim(worktree, CODEX, 'sent now')).toMatchObject([{ status: 'resolved', source: { answers: ['A'] } }])
  expect(answeredElsewhere(worktree, 'call', { at: '', text: 'B' })).toBeUndefined()

  // If the user answers here and in the terminal, the answer that reaches the agent first counts.
  const other = ask(worktree, { ...asked, callId: 'other' })
  answer(worktree, other.id, ['A'])
  expect(answeredElsewhere(worktree, 'other', { at: '', text: 'B' })).toMatchObject({
    source: { answered: { text: 'B' } },
  })
  expect(claim(worktree, CODEX, 'sent now')).toEqual([])

  const shared = share(worktree, { text: 'Look' })
  expect(() => answer(worktree, shared.id, ['A'])).toThrow(`no question ${shared.id}`)
  expect(loadComments(worktree)).toHaveLength(3)
})
