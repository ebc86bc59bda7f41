import { spawn, spawnSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { json, text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AgentEvent } from '../../common/records/agent-events.ts'
import type { AgentKind } from '../../common/records/agents.ts'
import {
  BY_SUBAGENT,
  backgroundTask,
  claudeInput,
  codexInput,
  type HookInput,
} from '../../test/support/agents/hook-inputs.ts'
import { listen } from '../../test/support/listen.ts'
import { scratchFolder } from '../../test/support/scratch.ts'
import { proofOf } from '../base/state/engine-client.ts'
import { home, PKG_ROOT } from '../base/state/home.ts'
import { writeJson } from '../base/state/json-file.ts'
import { reportOf } from './hook.ts'
import { AGENTS } from './kinds/agents.ts'
import { codexWorkdirs } from './kinds/codex.ts'

const added = (hookEventName: string) => ({ hookSpecificOutput: { hookEventName, additionalContext: 'Hi' } })

test.each<[AgentKind, AgentEvent['event'], object | null, object | null]>([
  ['cursor', 'stop', { followup_message: 'Hi' }, {}],
  ['cursor', 'prompt', {}, {}],
  ['claude', 'stop', { decision: 'block', reason: 'Hi' }, null],
  ['codex', 'stop', { decision: 'block', reason: 'Hi' }, {}],
  ['codex', 'prompt', added('UserPromptSubmit'), null],
  ['claude', 'edit', added('PostToolUse'), null],
  ['claude', 'start', null, null],
])('answers %s at "%s" in a form that it accepts', (kind, event, given, none) => {
  const { answer } = AGENTS[kind].hooks
  const printed = [answer(event, 'Hi'), answer(event)]
  expect(printed).toEqual([given, none].map((answer) => (answer ? JSON.stringify(answer) : '')))
})

test('reads the latest folders of a Codex conversation from the end of its transcript', () => {
  const file = join(scratchFolder(), 'rollout.jsonl')
  const lines = ['old', 'a', 'b%20c', 'a'].map((name) => `{"cwd":"file:///work/${name}"}`)
  writeFileSync(file, [lines[0], ' '.repeat(2 ** 20), ...lines.slice(1)].join('\n'))
  expect(codexWorkdirs(file)).toEqual(['/work/a', '/work/b c'])
  expect(codexWorkdirs('')).toEqual([])
})

test('reports the folders in which Claude Code has changed files, besides its working folder', () => {
  const transcript = join(scratchFolder(), 'one.jsonl')
  const uses = [
    { name: 'Read', input: { file_path: '/work/read/a.ts' } },
    { name: 'Write', input: { file_path: '/work/task/src/a.ts', content: '' } },
    { name: 'Edit', input: { replace_all: false, file_path: '/work/shop/src/b.ts', old_string: '' } },
    { name: 'NotebookEdit', input: { notebook_path: '/work/task/c.ipynb' } },
  ]
  writeFileSync(transcript, uses.map((use) => `${JSON.stringify({ message: { content: [use] } })}\n`).join(''))
  const input = claudeInput({ sessionId: 'one', cwd: '/work/shop', transcript }, 'Stop')
  expect(reportOf('claude', 'stop', input)).toMatchObject({
    cwd: '/work/shop',
    earlier: ['/work/task', '/work/task/src'],
  })
})

const talk = { sessionId: 'one', cwd: '/work/shop', transcript: '/home/ada/one.jsonl' }
const ofHelper = { transcript_path: '/home/ada/two.jsonl' }
const answers = { tool_name: 'AskUserQuestion', tool_response: { answers: { 'Which?': 'A', 'And?': 'B' } } }
const queued = { prompt: 'Review from Quillo · 1 comment\n\n1. a.ts:1 — Why?  [1a2b3c]' }

test.each<[string, AgentKind, AgentEvent['event'], HookInput, Partial<AgentEvent> | undefined]>([
  ['a subagent', 'claude', 'edit', claudeInput(talk, 'PostToolUse', BY_SUBAGENT), { byHelper: true }],
  ["Codex's subagent", 'codex', 'edit', codexInput(talk, 'PostToolUse', ofHelper), { byHelper: true }],
  ['the start of a review', 'codex', 'prompt', codexInput(talk, 'UserPromptSubmit', ofHelper), undefined],
  ['a compacted conversation', 'claude', 'start', claudeInput(talk, 'SessionStart', { source: 'compact' }), undefined],
  [
    'a turn that leaves subagents running',
    'claude',
    'stop',
    claudeInput(talk, 'Stop', backgroundTask('subagent')),
    { goesOn: true },
  ],
  ['a turn that leaves a server running', 'claude', 'stop', claudeInput(talk, 'Stop', backgroundTask('shell')), {}],
  [
    'a question answered in the terminal',
    'claude',
    'edit',
    claudeInput(talk, 'PostToolUse', answers),
    { answered: [{ callId: 'toolu_1', text: 'A\nB' }] },
  ],
  ['a message from Quillo', 'codex', 'prompt', codexInput(talk, 'UserPromptSubmit', queued), { about: ['1a2b3c'] }],
])('handles %s', (_, kind, event, input, expected) => {
  const { deadline, parent, ...report } = reportOf(kind, event, input) ?? {}
  const place = { cwd: talk.cwd, home: talk.cwd, earlier: [] }
  const base = { kind, sessionId: 'one', event, ...place, transcript: input.transcript_path }
  expect(report).toEqual(expected ? { ...base, ...expected } : {})
})

test('marks one-off runs of an agent, but not conversations that the user has continued by hand', () => {
  vi.stubEnv('CLAUDE_CODE_ENTRYPOINT', 'sdk-cli')
  onTestFinished(() => void vi.unstubAllEnvs())
  const ofClaude = () => reportOf('claude', 'prompt', claudeInput(talk, 'UserPromptSubmit'))?.isAside
  expect(ofClaude()).toBe(true)
  vi.stubEnv('QUILLMAP_RESUME', '1')
  expect(ofClaude()).toBeUndefined()
  vi.stubEnv('QUILLMAP_RESUME', undefined)

  const ofCodex = (source: string, ...triggers: string[]) => {
    const transcript = join(scratchFolder(), 'rollout-one.jsonl')
    const turns = triggers.map((turn_trigger) => ({ payload: { turn_attribution: { turn_trigger } } }))
    const lines = [{ type: 'session_meta', payload: { source } }, ...turns]
    writeFileSync(transcript, lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
    return reportOf('codex', 'prompt', codexInput({ ...talk, transcript }, 'UserPromptSubmit'))?.isAside
  }
  expect([ofCodex('exec'), ofCodex('exec', 'exec'), ofCodex('exec', 'exec', 'user')]).toEqual([true, true, undefined])
  // The engine resumes conversations like this if Codex's background service has them open.
  expect(ofCodex('vscode', 'user', 'exec')).toBeUndefined()
})

const patch = '*** Begin Patch\n*** Update File: src/a.ts\n@@\n-a\n+b\n*** End Patch'

test.each<[AgentKind, object, string | undefined]>([
  ['claude', { tool_name: 'Write', tool_input: { file_path: '/work/task/src/a.ts' } }, '/work/task/src'],
  ['claude', { tool_name: 'Read', tool_input: { file_path: '/work/task/src/a.ts' } }, undefined],
  ['codex', { tool_name: 'apply_patch', tool_input: { command: patch } }, '/work/shop/src'],
  ['codex', { tool_name: 'Bash', tool_input: { command: 'ls' } }, undefined],
  ['cursor', { file_path: '/work/task/src/a.ts', edits: [] }, '/work/task/src'],
])('reports where %s has changed a file: %o', (kind, input, folder) => {
  expect(reportOf(kind, 'edit', { session_id: 'one', cwd: '/work/shop', ...input })?.edited).toBe(folder)
})

const PROGRAM = join(PKG_ROOT, 'dist/bin/quillmap.js')

/** Runs the hook like an agent that never closes its input. Returns the output, the errors and the exit code. */
async function run(kind: AgentKind, event: object, env: Record<string, string> = {}) {
  const child = spawn(process.execPath, [PROGRAM, 'hook', kind], { env: { ...process.env, ...env } })
  child.stdin.write(JSON.stringify(event))
  const ended = new Promise((resolve) => child.once('exit', resolve))
  return [await text(child.stdout), await text(child.stderr), await ended]
}

test.each([
  ["doesn't report to a program that has the port of an ended engine", 'other', '{}', ['/proof ']],
  [
    'reports to an engine whose process is invisible, as from a container',
    'secret',
    'Rename it',
    ['/proof ', '/api/agent-event secret'],
  ],
])('%s', async (_, token, answer, expected) => {
  const asked: string[] = []
  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://engine')
    asked.push(`${pathname} ${request.headers['x-quillmap-token']}`)
    const proof = await proofOf(token, searchParams.get('of') ?? '')
    response.end(pathname === '/proof' ? proof : JSON.stringify({ prompt: 'Rename it' }))
  })
  const ended = spawnSync(process.execPath, ['--version']).pid
  writeJson(home('server.json'), { port: await listen(server), token: 'secret', pid: ended })
  expect(await run('codex', { session_id: 'one', cwd: '/', hook_event_name: 'Stop' })).toEqual([
    expect.stringContaining(answer),
    '',
    0,
  ])
  expect(asked).toEqual(expected)
})

test("hides failures from the agent, and doesn't report the end of a background run", async () => {
  const reports: AgentEvent[] = []
  const server = createServer(async (request, response) => {
    reports.push((await json(request)) as AgentEvent)
    response.writeHead(403).end('no')
  })
  writeJson(home('server.json'), { port: await listen(server), token: 'secret', pid: process.pid })

  const event = { session_id: 'one', cwd: '/work/shop', transcript_path: null }
  const [refused, ended, unknown] = await Promise.all([
    run('codex', { ...event, hook_event_name: 'Stop' }),
    run('claude', { ...event, hook_event_name: 'SessionEnd' }, { QUILLMAP_RESUME: '1' }),
    run('cursor', { ...event, hook_event_name: 'constructor' }),
  ])
  expect([refused, ended, unknown]).toEqual([
    ['{}', '', 0],
    ['', '', 0],
    ['', '', 0],
  ])
  expect(reports).toEqual([
    {
      kind: 'codex',
      sessionId: 'one',
      cwd: '/work/shop',
      home: '/work/shop',
      earlier: [],
      event: 'stop',
      deadline: expect.any(Number),
      parent: process.pid,
      transcript: null,
    },
  ])
  const log = readFileSync(home('hook.log'), 'utf8')
  expect(log).toMatch(/^\S+Z Quillo on :\d+ answered 403 \(server.json is from another run; restart quillmap up\)\n$/)
})

test("works even if the agent's folder was deleted", () => {
  writeJson(home('server.json'), { port: 1, token: 'secret', pid: process.pid })
  const script = 'rmdir "$PWD" && exec "$0" "$@"'
  const { stdout, stderr, status } = spawnSync('sh', ['-c', script, process.execPath, PROGRAM, 'hook', 'cursor'], {
    cwd: scratchFolder(),
    input: JSON.stringify({ hook_event_name: 'stop', conversation_id: 'one' }),
    encoding: 'utf8',
  })
  expect([stdout, stderr, status]).toEqual(['{}', '', 0])
})
