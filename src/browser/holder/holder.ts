import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { createAddresses } from './addresses.ts'
import { BrowserPipe } from './pipe.ts'

// A small program between the engine and the agents' browser, which outlives the engine. Every user of the machine can
// connect to a browser's own debugging port. So the browser uses a pipe, and this program checks who connects.

/** The program's input, as JSON. */
export interface Held {
  /** Port for the browser's debugging addresses. */
  port: number
  program: string
  args: readonly string[]
}

/** Maximum length of the stored error output, in characters. */
const SAID = 4000
const FLUSH_MS = 100

const { port, program, args } = JSON.parse(await text(process.stdin)) as Held
const addresses = createAddresses(port, () => pipe)
addresses.server.on('error', ({ message }) => end(1, message))
await once(addresses.server.listen(port, '127.0.0.1'), 'listening')

const browser = spawn(program, ['--remote-debugging-pipe', ...args], {
  stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
})
let said = ''
browser.stderr!.on('data', (piece) => {
  said = (said + String(piece)).slice(-SAID)
})
browser.on('error', ({ message }) => end(127, message))
browser.on('exit', async (code) => {
  // Wait for the last output, but not for long: child processes may keep the stream open.
  await Promise.race([once(browser.stderr!, 'close'), wait(FLUSH_MS)])
  end(code ?? 128, said)
})
process.on('SIGTERM', () => void browser.kill())

const pipe = new BrowserPipe(browser.stdio[3] as Writable, browser.stdio[4] as Readable, addresses.onEvent)
await pipe.call('Target.setDiscoverTargets', { discover: true })

/** Ends with the browser, and sends its last output to the engine, if that is still running. */
function end(status: number, words: string): void {
  process.stderr.on('error', () => {})
  process.stderr.write(words, () => process.exit(status))
}
