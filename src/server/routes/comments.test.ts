import { beforeAll, expect, onTestFinished, test } from 'vitest'
import type { AddedComment, Comment } from '../../../common/records/comments.ts'
import { type PlayedAgents, playAgents, storeTranscript } from '../../../test/support/agents/agents.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { ask, claim, reply } from '../../comments/comments.ts'
import { sourceOf } from './comments.ts'

let agents: PlayedAgents
beforeAll(() => {
  agents = playAgents()
})

/** Starts an engine that sends no comments by itself, with an analyzed change. */
async function start(options: Parameters<typeof startEngine>[0] = {}) {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const engine = await startEngine({ repos: [repo], persist: false, ...options })
  const id = changeIdOf(repo)
  await engine.tracker.whenAnalyzed(id)
  const call = (path: string, data?: object) => engine.call(`${path}${path.includes('?') ? '&' : '?'}s=${id}`, data)
  const list = async () => (await call('/api/comments'))[1] as Comment[]
  const remove = (path: string) => engine.ask(`${path}?s=${id}`, { method: 'DELETE' })
  return { repo, id, engine, call, list, remove }
}

test.each([
  [{ kind: 'message', more: 1 }, { kind: 'message' }],
  [
    { kind: 'explain', checks: ['a', 1, ...Array(30).fill('b')] },
    { kind: 'explain', file: null, checks: ['a', ...Array(19).fill('b')] },
  ],
  [
    { kind: 'risk', key: 'k'.repeat(70), about: 'money' },
    { kind: 'risk', key: 'k'.repeat(64), headline: '', about: 'money' },
  ],
  [{ kind: 'risk', key: 'k', about: 'weather' }, undefined],
  [{ kind: 'share' }, undefined],
  ['message', undefined],
])('reads the source of a comment from %o', (value, source) => {
  expect(sourceOf(value)).toEqual(source)
})

test('accepts a comment on a change that is still being analyzed', async () => {
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { 'a.txt': 'b\n' })
  const { tracker, call } = await startEngine({ repos: [repo], persist: false })
  const id = changeIdOf(repo)
  await expect.poll(() => tracker.get(id), { interval: 5 }).toBeDefined()
  expect((await call(`/api/comments?s=${id}`, { text: 'Why?' }))[0]).toBe(200)
})

test('stores the code of a line with a comment, unless it is very long', async () => {
  const { call, list } = await start()
  const target = { file: 'a.js', line: 1 }
  for (const code of ['a()', 'a();'.repeat(1000)])
    await call('/api/comments', { text: 'Why?', target: { ...target, code } })
  expect((await list()).map((comment) => comment.target)).toEqual([{ ...target, code: 'a()' }, target])
})

test('adds, answers, resolves and removes a comment', async () => {
  const { repo, call, list, remove } = await start()
  const [status, added] = await call('/api/comments', { text: ' Why? ', target: { file: 'a.txt' }, urgent: 'true' })
  const { id } = added as Comment
  expect([status, added]).toEqual([200, expect.objectContaining({ text: 'Why?', status: 'open' })])
  expect(added).not.toHaveProperty('urgent')
  claim(repo, { key: 'claude:one', name: 'Claude Code' }, 'sent now', { baseline: { 'a.txt': 'b' } })
  reply(repo, id, { by: 'agent', text: 'Because.' })
  expect(await list()).toMatchObject([{ id, unseen: true }])
  expect((await list())[0]).not.toHaveProperty('baseline')
  expect(await call('/api/comments/seen', { ids: [id, 3] })).toEqual([200, { seen: 1 }])
  expect(await call(`/api/comments/${id}/reply`, { text: ' ' })).toEqual([400, { error: 'Write a reply first.' }])
  expect(await call(`/api/comments/${id}/reply`, { text: 'And?' })).toMatchObject([200, { to: 'claude:one' }])
  expect(await call(`/api/comments/${id}`, { status: 'resolved' })).toMatchObject([200, { resolvedBy: 'you' }])
  expect((await remove(`/api/comments/${id}`)).status).toBe(200)
  expect((await remove(`/api/comments/${id}`)).status).toBe(500)
  expect(await list()).toEqual([])
})

test('accepts one answer to a question, and can dismiss it', async () => {
  const { repo, call } = await start()
  const { id } = ask(repo, { questions: [{ text: 'Blue?', options: [] }], via: 'cli' })
  const answer = (answers: string[]) => call(`/api/comments/${id}/answer`, { answers })
  expect(await call(`/api/comments/${id}/dismiss`, {})).toMatchObject([200, { source: { dismissed: {} } }])
  expect(await call(`/api/comments/${id}/dismiss`, { on: false })).not.toMatchObject([
    200,
    { source: { dismissed: {} } },
  ])
  expect(await answer([' '])).toEqual([400, { error: 'Pick an answer first.' }])
  expect(await answer(['Green'])).toMatchObject([200, { status: 'open', source: { answers: ['Green'] } }])
  expect(await answer(['Blue'])).toEqual([409, { error: 'Already answered.' }])
  expect(await call('/api/comments/abc/answer', {})).toEqual([404, { error: 'No such question.' }])
})

test('sends waiting comments to the requested agent, or says why not', async () => {
  const { repo, engine, call, list } = await start()
  const send = (to: string) => call(`/api/comments/send?to=${to}`, {})
  const attach = (kind: 'claude' | 'cursor', event: 'stop' | 'edit') =>
    engine.tracker.agentEvent({ kind, sessionId: 'one', cwd: repo, event })
  await call('/api/comments', { text: 'Fix it' })
  expect((await send('claude:one'))[0]).toBe(404)
  attach('cursor', 'stop')
  expect((await send('cursor:one'))[0]).toBe(400)
  storeTranscript('claude', 'one', { worktree: repo })
  attach('claude', 'edit')
  expect((await send('claude:one'))[0]).toBe(409)
  attach('claude', 'stop')
  // For an unknown conversation, the best one in the worktree is used.
  expect(await send('claude:gone')).toEqual([200, { ok: true, count: 1 }])
  expect(await list()).toMatchObject([{ delivered: { to: 'claude:one', via: 'sent now' } }])
  const nothing = [400, { error: 'No comments are waiting for this agent.' }]
  await expect.poll(() => send('claude:one')).toEqual(nothing)
})

test('starts a conversation with a comment, and adds later comments to it', async () => {
  const { call } = await start()
  agents.plays('codex exec', [{ interrupt: true }])
  const add = (start: string) => call('/api/comments', { text: 'Fix it', start })
  expect(await add('codex')).toMatchObject([200, { to: 'new:codex', delivered: { to: 'new:codex' } }])
  expect(((await add('codex'))[1] as AddedComment).queued).toBe(true)
  expect((await add('claude'))[0]).toBe(409)
  expect((await call('/api/agent/start', { kind: 'codex' }))[0]).toBe(409)
  await expect.poll(() => agents.calls().at(-1)?.agent).toBe('codex')
  await call('/api/comments', { text: 'This first', urgent: true })
  await expect.poll(() => agents.calls().at(-1)?.signals).toEqual(['SIGINT'])
})

test("runs the user's own command with the open comments, and streams its output", async () => {
  const { call, engine, id } = await start({ agent: 'cat; echo done' })
  const stop = new AbortController()
  onTestFinished(() => stop.abort())
  const { body } = await engine.ask('/api/events', { signal: stop.signal })
  await call('/api/comments', { text: 'Fix it' })
  const prompt = await (await engine.ask(`/api/prompt?s=${id}`)).text()
  expect(prompt).toContain('Fix it')
  expect(await call('/api/dispatch', {})).toEqual([200, { ok: true }])
  let told = ''
  for await (const chunk of body!.pipeThrough(new TextDecoderStream())) {
    told += chunk
    if (told.includes('"state":"done"')) break
  }
  expect(told).toContain(JSON.stringify(`$ cat; echo done\n${prompt}done\n`))
})

test('returns an error if there is no agent command', async () => {
  const { call } = await start()
  const [status, answer] = await call('/api/dispatch', {})
  expect([status, (answer as { error: string }).error]).toEqual([400, expect.stringMatching(/^No agent command/)])
})
