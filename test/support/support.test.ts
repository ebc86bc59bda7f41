import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { runProgramSync } from '../../src/base/programs.ts'
import { playAgents } from './agents.ts'
import { playProgram } from './programs.ts'
import { scratchFolder } from './scratch.ts'
import { startServices } from './services.ts'

test('a played program runs in place of the real one and tells how it was called', () => {
  const calls = playProgram('gh', `console.log('played')`)
  const cwd = scratchFolder()
  expect(execFileSync('gh', ['pr', 'view'], { cwd, encoding: 'utf8' })).toBe('played\n')
  expect(calls()).toEqual([{ args: ['pr', 'view'], cwd }])
})

test('played agents follow the latest scene that fits and tell how they were called', () => {
  const { plays, calls } = playAgents()
  plays('codex', [{ print: 'hello' }])
  plays('codex queue', [{ print: 'no' }, { exit: 2 }])
  expect(runProgramSync('codex', ['exec', 'resume'])).toMatchObject({ stdout: 'hello', code: 0 })
  expect(runProgramSync('codex', ['queue'])).toMatchObject({ stdout: 'no', code: 2 })
  expect(calls()).toMatchObject([{ agent: 'codex', args: ['exec', 'resume'], inputEnded: true, signals: [] }, {}])
})

test('the services answer as told and remember what was asked', async () => {
  const services = await startServices()
  services.on('POST /auth/v1/otp', () => ({ sent: true }))
  services.on('GET /slow', () => new Response('busy', { status: 503 }))
  const answer = await fetch(`${services.url}/auth/v1/otp?a=1`, { method: 'POST', body: '{"email":"ada@example.com"}' })
  expect(await answer.json()).toEqual({ sent: true })
  expect((await fetch(`${services.url}/slow`)).status).toBe(503)
  expect((await fetch(`${services.url}/other`)).status).toBe(404)
  expect(services.asked[0]).toMatchObject({ path: '/auth/v1/otp?a=1', body: { email: 'ada@example.com' } })
})
