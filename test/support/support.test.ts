import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { runProgramSync } from '../../src/base/programs/programs.ts'
import { playAgents } from './agents/agents.ts'
import { playProgram } from './programs.ts'
import { scratchFolder } from './scratch.ts'
import { answerTo, shapeIn } from './services/model-answers.ts'
import { startServices } from './services/services.ts'

test('replaces a program and records its calls', () => {
  const calls = playProgram('gh', `console.log('played')`)
  const cwd = scratchFolder()
  expect(execFileSync('gh', ['pr', 'view'], { cwd, encoding: 'utf8' })).toBe('played\n')
  expect(calls()).toEqual([{ args: ['pr', 'view'], cwd }])
})

test('uses the last matching scene of a mock agent, and records its calls', () => {
  const { plays, calls } = playAgents()
  plays('codex', [{ print: 'hello' }])
  plays('codex queue', [{ print: 'no' }, { exit: 2 }])
  expect(runProgramSync('codex', ['exec', 'resume'])).toMatchObject({ stdout: 'hello', code: 0 })
  expect(runProgramSync('codex', ['queue'])).toMatchObject({ stdout: 'no', code: 2 })
  expect(calls()).toMatchObject([{ agent: 'codex', args: ['exec', 'resume'], signals: [] }, {}])
})

test('sends the configured responses and records the requests', async () => {
  const services = await startServices()
  services.on('POST /auth/v1/otp', () => ({ sent: true }))
  services.on('GET /slow', () => new Response('busy', { status: 503 }))
  const answer = await fetch(`${services.url}/auth/v1/otp?a=1`, { method: 'POST', body: '{"email":"ada@example.com"}' })
  expect(await answer.json()).toEqual({ sent: true })
  expect((await fetch(`${services.url}/slow`)).status).toBe(503)
  expect((await fetch(`${services.url}/other`)).status).toBe(404)
  expect(services.asked[0]).toMatchObject({ path: '/auth/v1/otp?a=1', body: { email: 'ada@example.com' } })

  // A response that breaks off closes the connection but doesn't stop the server.
  const broken = async function* () {
    yield Buffer.from('half')
    throw new Error('It breaks off.')
  }
  services.on('GET /broken', () => new Response(ReadableStream.from(broken()) as ReadableStream))
  await expect(fetch(`${services.url}/broken`).then((cut) => cut.text())).rejects.toThrow('terminated')
})

test.each([
  ['files', '{"files": [{"path", "role", "change", "why", "link"}]} and a diff of {"text": "x"}'],
  ['impacts', '{"files": [{"path": "...", "text": "..."}]}'],
  ['why', '{"text": "..."}'],
  ['walk', 'each step is {"file", "hunks": ["H3", ...], "text"}, and all {"intro", "steps", "outro"}'],
  ['test', '{"ok": true}'],
  [undefined, '{"summary"}'],
])('recognizes the requested response by its members: %s', (shape, prompt) => {
  expect(shapeIn(prompt)).toBe(shape)
})

test('creates responses from the prompt', () => {
  const files = answerTo(
    `["src/a.ts", "src/b.ts"]
## Commits
- 1a2b3c4 Orders
Money goes back at once
### src/a.ts (changed by 1a2b3c4)
@@ -1 +1,2 @@
+export function refund() {}
### src/b.ts (changed by no commit)
@@ -1 +1,2 @@
+  refund()`,
    'files',
  )
  const line = { role: 'Part of src', change: 'Adds `refund`' }
  expect(files).toMatchObject({
    files: [
      { ...line, path: 'src/a.ts', why: 'Money goes back at once', source_kind: 'commit', source_ref: '1a2b3c4' },
      { ...line, path: 'src/b.ts', why: 'Brings `refund` to its callers', link: 'src/a.ts', quote: '' },
    ],
  })
  const diffs = '### src/a.ts\n[H0] @@ -9,2 +9 @@\n- (9)| if (!canRefund(user)) return\n+    9 | go()'
  expect(answerTo(diffs, 'risks')).toMatchObject({ risks: [{ tier: 'must', areas: ['H0'], cite: ['src/a.ts:(9)'] }] })
  expect(answerTo(diffs, 'walk')).toMatchObject({ steps: [{ file: 'src/a.ts', hunks: ['H0'] }] })
})
