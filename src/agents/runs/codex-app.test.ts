import { expect, test } from 'vitest'
import { playCodexApp } from '../../../test/support/agents/codex-app.ts'
import { type AppMessage, sendToCodexApp } from './codex-app.ts'

const MESSAGE: AppMessage = { threadId: 'thread', text: 'Fix “it”', messageId: 'quillo-1' }

test("fails immediately if the app isn't running", async () => {
  expect(await sendToCodexApp(MESSAGE)).toEqual({ ok: false, owned: false, error: "the Codex app isn't running" })
})

test('starts a turn in the window that has the thread open, and answers discovery requests', async () => {
  const app = await playCodexApp({ split: true })
  expect(await sendToCodexApp(MESSAGE)).toEqual({ ok: true, turnId: 'turn-1' })
  const [hello, discovery, refusal, turn] = app.frames
  expect(hello).toMatchObject({ method: 'initialize', version: 0, params: { clientType: 'quillo' } })
  expect(discovery).toMatchObject({ version: 1, sourceClientId: 'client-1', timeoutMs: 11_000 })
  expect(refusal).toEqual({ type: 'client-discovery-response', requestId: 'q', response: { canHandle: false } })
  expect(turn).toMatchObject({
    version: 2,
    targetClientId: 'window-1',
    timeoutMs: 38_000,
    params: {
      conversationId: 'thread',
      turnStart: {
        request: {
          threadId: 'thread',
          input: [{ type: 'text', text: 'Fix “it”', text_elements: [] }],
          clientUserMessageId: 'quillo-1',
        },
      },
    },
  })
})

test.each([
  ['initialize', 'silent', false, "the Codex app didn't accept Quillo (no answer to initialize)"],
  ['initialize', { resultType: 'success' }, false, "the Codex app didn't accept Quillo (unknown error)"],
  ['thread-owner-discovery', 'close', false, 'closed the connection)'],
  [
    'thread-owner-discovery',
    { resultType: 'success' },
    false,
    "the thread isn't open in the Codex app (unknown error)",
  ],
  ['thread-follower-start-turn', { error: 'busy' }, true, "the Codex app didn't start it (busy)"],
] as const)('fails when %s is answered with %j', async (method, answer, owned, error) => {
  const app = await playCodexApp()
  app.answers(method, answer)
  const result = await sendToCodexApp({ ...MESSAGE, helloMs: answer === 'silent' ? 100 : undefined })
  expect(result).toEqual({ ok: false, owned, error: expect.stringContaining(error) })
})
