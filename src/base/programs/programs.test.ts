import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { type ProgramOptions, runProgram, runProgramSync, startProgram } from './programs.ts'

const node = process.execPath

const endings: [what: string, script: string, options: ProgramOptions, expected: object][] = [
  ['success', 'console.log("ü", process.cwd())', { cwd: '/' }, { ok: true, code: 0, stdout: 'ü /\n', reason: '' }],
  ['input', 'process.stdin.pipe(process.stdout)', { input: 'ä' }, { ok: true, stdout: 'ä' }],
  ['unread input', 'process.exit(0)', { input: 'x'.repeat(1e6) }, { ok: true }],
  [
    'a failure with the end of its error output',
    'console.log("half"); console.error("progress\\nfatal: no\\n  such thing\\n"); process.exit(3)',
    {},
    { ok: false, code: 3, stdout: 'half\n', reason: 'fatal: no such thing' },
  ],
  ['a silent failure', 'process.exit(3)', {}, { ok: false, code: 3, reason: 'it ended with exit status 3' }],
  [
    'a timeout',
    'setInterval(() => {}, 1000)',
    { timeoutMs: 300 },
    { ok: false, code: null, reason: 'it took longer than 0.3 s' },
  ],
  [
    'too much output',
    'console.log("x".repeat(1000)); setInterval(() => {}, 1000)',
    { maxOutput: 10 },
    { ok: false, code: null, stdout: 'xxxxxxxxxx', reason: 'it wrote more than 10 bytes' },
  ],
  ['a missing folder', '', { cwd: '/no/such' }, { ok: false, code: null, reason: "the folder /no/such doesn't exist" }],
]

test.each(endings)('reports %s, asynchronously and synchronously', async (_what, script, options, expected) => {
  expect(await runProgram(node, ['-e', script], options)).toMatchObject(expected)
  expect(runProgramSync(node, ['-e', script], options)).toMatchObject(expected)
})

test('returns a result instead of throwing if a program cannot be started', async () => {
  const reason = "no-such-program isn't installed or isn't on the search path"
  expect(await runProgram('no-such-program', [])).toMatchObject({ ok: false, code: null, reason })
  expect(runProgramSync('no-such-program', [])).toMatchObject({ ok: false, code: null, reason })
  expect(await runProgram(node, ['x'.repeat(1e7)])).toMatchObject({ ok: false, code: null })
  expect(await runProgram(node, ['a\0b'])).toMatchObject({ ok: false, code: null })
  expect(runProgramSync(node, ['a\0b'])).toMatchObject({ ok: false, code: null })
  startProgram('no-such-program', [])
  startProgram(node, [], { cwd: `${scratchFolder()}/gone` })
  await new Promise((resolve) => setTimeout(resolve, 50))
})

test('ends an aborted program, even if a child process keeps its output open', async () => {
  const controller = new AbortController()
  const cwd = scratchFolder()
  // The child process ends with the test, which deletes its file.
  const wait = 'touch started; while [ -e started ]; do sleep 0.1; done'
  const script = `require("child_process").spawn("sh", ["-c", ${JSON.stringify(wait)}], { stdio: "inherit" }); setInterval(() => {}, 1000)`
  const run = runProgram(node, ['-e', script], { cwd, signal: controller.signal })
  onTestFinished(() => rmSync(join(cwd, 'started'), { force: true }))
  await expect.poll(() => existsSync(join(cwd, 'started'))).toBe(true)
  controller.abort()
  expect(await run).toMatchObject({ ok: false, code: null, reason: 'it was cancelled' })
  expect(await runProgram(node, [], { signal: controller.signal })).toMatchObject({ reason: 'it was cancelled' })
})
