import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { type AgentCommand, RunLog, reasonOf, startAgent } from './agent-run.ts'

const cwd = scratchFolder()
const node = (script: string): AgentCommand => ({ program: process.execPath, args: ['-e', script], cwd })

async function follow(command: AgentCommand) {
  const log = new RunLog()
  const end = await startAgent(command, (text) => log.add(text)).ended
  return { code: end.code, reason: reasonOf(end, log.tail), tail: log.tail }
}

test('returns the error that a failed run has printed', async () => {
  expect(await follow(node('console.log("ä"); console.error("no error")'))).toEqual({
    code: 0,
    reason: undefined,
    tail: 'ä\nno error\n',
  })
  expect(await follow(node('console.log("Error: too late\\nbye"); process.exit(3)'))).toMatchObject({
    code: 3,
    reason: 'Error: too late',
  })
  expect(await follow(node('process.exit(3)'))).toMatchObject({ code: 3, reason: 'exit 3' })
  const long = node('console.log("x".repeat(20_000_000)); console.log("Error: too long"); process.exit(3)')
  expect(await follow(long)).toMatchObject({ reason: 'Error: too long' })
})

test.each<[string, Partial<AgentCommand>, string]>([
  ['a missing program', { program: 'no-such-agent' }, "no-such-agent isn't on the PATH Quillo runs with."],
  ['a missing folder', { cwd: join(cwd, 'gone') }, `The folder ${join(cwd, 'gone')} doesn't exist.`],
  ['a prompt that is too long', { args: ['x'.repeat(3_000_000)] }, 'too long'],
  ['a prompt with a NUL character', { args: ['a\0b'] }, 'NUL character'],
])('%s fails the run, not the engine', async (_, change, reason) => {
  expect(await follow({ ...node(''), ...change })).toMatchObject({
    code: null,
    reason: expect.stringContaining(reason),
  })
})

test('a run ends even if it leaves a program running or never reads its input', async () => {
  const leave = `require('child_process').spawn('sleep', ['5'], { stdio: 'inherit', detached: true }).unref()`
  expect(await follow(node(leave))).toMatchObject({ code: 0 })
  expect(await follow({ ...node('process.exit(0)'), input: 'x'.repeat(1_000_000) })).toMatchObject({ code: 0 })
})
