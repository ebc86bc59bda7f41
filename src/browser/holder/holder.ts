import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { createAddresses } from './addresses.ts'
import { BrowserPipe } from './pipe.ts'

// A small program between the engine and the agents' browser, which outlives the engine. Every user of the machine can reach a
// browser's own debugging port, and a browser can't ask who calls. So this one has a pipe instead, which only we hold.

/** What the program reads from its input. */
export interface Held {
  /** Where the browser's debugging addresses are served. */
  port: number
  program: string
  args: readonly string[]
}

/** Of what the browser says on its error output, in characters. */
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
  // Its last words may still be on their way; its helpers can hold the stream open for long.
  await Promise.race([once(browser.stderr!, 'close'), wait(FLUSH_MS)])
  end(code ?? 128, said)
})
process.on('SIGTERM', () => void browser.kill())

const pipe = new BrowserPipe(browser.stdio[3] as Writable, browser.stdio[4] as Readable, addresses.hear)
await pipe.call('Target.setDiscoverTargets', { discover: true })

/** Ends with the browser, and tells its engine, if that is still there, what it said last. */
function end(status: number, words: string): void {
  process.stderr.on('error', () => {})
  process.stderr.write(words, () => process.exit(status))
}
