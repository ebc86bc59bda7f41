import { spawn } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { storeTranscript } from '../../../test/support/agents/agents.ts'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { asksUser, commandsIn, pendingSince } from './asking.ts'

const at = '2030-03-04T10:00:00.000Z'
const line = (type: string, payload: object) => JSON.stringify({ timestamp: at, type, payload })
const script = (input: string, id = 'a') =>
  line('response_item', { type: 'custom_tool_call', call_id: id, name: 'exec', input })
const call = (name: string, id = 'a') => line('response_item', { type: 'function_call', call_id: id, name })
const output = (id = 'a', type = 'function_call_output') => line('response_item', { type, call_id: id, output: '' })
const [started, aborted] = ['task_started', 'turn_aborted'].map((type) => line('event_msg', { type }))
const COMMAND = 'text(await tools.exec_command({ cmd: "make" }))'

test.each<[string, boolean, (string | undefined)[]]>([
  ['a command', true, [started, call('exec_command')]],
  ['an edit in a script', true, [started, script('await tools.apply_patch("…")')]],
  ['a question in plan mode', true, [started, call('request_user_input')]],
  ['one of two commands', true, [started, call('shell', 'a'), call('shell', 'b'), output('b')]],
  ['a command that has ended', false, [started, script(COMMAND), output('a', 'custom_tool_call_output')]],
  ['a tool that may take long', false, [started, call('web_search')]],
  ['a script with such a tool', false, [started, script(`${COMMAND}; await tools.mcp__docs__search()`)]],
  ['a command of an earlier turn', false, [call('shell'), started]],
  ['a command that was stopped', false, [started, call('shell'), aborted]],
])('%s may be waiting for the user: %s', (_, isPending, lines) => {
  const latestFirst = lines.map(String).reverse()
  expect(pendingSince(latestFirst)).toBe(isPending ? Date.parse(at) : undefined)
})

const CODEX = '  10     1  01:02:03 /opt/codex/codex\n  11    10     00:05 codex-helper\n'

test.each<[string, string[] | undefined, string]>([
  ['only a server from before', [], `${CODEX}  12    10  1-00:00:31 node\n`],
  ['a new command', ['12'], `${CODEX}  12    10     00:29 /bin/bash\n`],
  ['a new command of another program', [], `${CODEX}  12     1     00:29 /bin/bash\n`],
  ['no such program', undefined, '  12     1     00:29 /bin/bash\n'],
])('finds the commands that a program has started, with %s: %s', (_, commands, listing) => {
  expect(commandsIn(listing, 'codex', 30)).toEqual(commands)
})

// Elsewhere, `ps` lists scripts by the name of their interpreter.
test.runIf(process.platform === 'linux')('an agent waits for the user even if another one runs a command', async () => {
  const folder = scratchFolder()
  writeFiles(folder, { codex: '#!/bin/sh\ncat\ntrue\n' })
  chmodSync(join(folder, 'codex'), 0o755)
  const run = (conversation: string) => {
    const env = { ...process.env, CODEX_THREAD_ID: conversation }
    const { stdin } = spawn(join(folder, 'codex'), { env, stdio: ['pipe', 'ignore', 'ignore'] })
    onTestFinished(() => void stdin.end())
  }
  const pending = { ...JSON.parse(call('exec_command')), timestamp: new Date(Date.now() - 10_000).toISOString() }
  storeTranscript('codex', 'one', { worktree: folder, lines: [pending] })
  const agent = {
    key: 'codex:one',
    kind: 'codex',
    sessionId: 'one',
    name: 'Codex',
    state: 'working',
    lastSeen: 0,
  } as const
  const expectAsking = (asks: boolean) =>
    vi.waitFor(async () => expect(await asksUser(agent)).toBe(asks), { timeout: 30_000 })
  run('another')
  await expectAsking(true)
  run('one')
  await expectAsking(false)
})
