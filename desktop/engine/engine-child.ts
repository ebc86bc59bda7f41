import { createWriteStream } from 'node:fs'
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { succeeds } from '../../common/attempt.ts'
import { DEFAULT_PORT } from '../../common/engine-port.ts'
import { findEngine, isAnswering } from '../../src/base/state/engine-client.ts'
import { home, PKG_ROOT } from '../../src/base/state/home.ts'
import { describe, noteEvent, readPrefs, writePrefs } from '../shell/prefs.ts'
import type { Child, Shell } from '../shell/shell.ts'

const ENGINE = join(PKG_ROOT, 'dist/bin/quillmap.js')
const TRIES = 200
const ANSWER_MS = 2000

/** The engine that the app shows: one that was already running, or a child process that is restarted when it exits. */
export interface EngineChild {
  /** Returns the port of an engine that responds, and starts one if there is none. */
  start(): Promise<number>
  /** Like `start`, but joins a start that is in progress. */
  join(): Promise<number>
  /** Whether the app has started the engine itself. */
  own(): boolean
  /** Stops the app's own engine, if there is one. Resolves when it has ended, or after a timeout. */
  stop(): Promise<void> | undefined
}

/** An engine that exits is restarted unless `quitting` returns true. */
export function createEngineChild(shell: Shell, quitting: () => boolean): EngineChild {
  let own: { child: Child; port: number } | undefined
  let starting: Promise<number> | undefined

  async function startEngine(): Promise<number> {
    const found = findEngine()
    if (found && (await isAnswering(found, ANSWER_MS))) return found.port
    const { port: saved } = readPrefs()
    const chosen = saved && (await free(saved)) ? saved : (await free(DEFAULT_PORT)) ? DEFAULT_PORT : await anyPort()
    // A restart and a window that lost its engine may call this at the same time. Both use the first one's engine.
    own ??= { child: run(chosen), port: chosen }
    for (let tried = 0; tried < TRIES; tried++) {
      const engine = findEngine()
      // `own` may have changed: if another program takes the port first, the engine is restarted on another one.
      if (engine && engine.port === own?.port && (await isAnswering(engine, ANSWER_MS))) return engine.port
      await wait(150)
    }
    throw new Error(`The Quillo engine didn't start; see ${home('server.log')}.`)
  }

  function run(port: number): Child {
    writePrefs({ port })
    const output = createWriteStream(home('server.log'), { flags: 'a' })
    output.on('error', () => {})
    const child = shell.startChild(ENGINE, ['up', '--port', String(port)], {
      name: 'Quillo engine',
      // Without saved repositories, the engine watches the one that contains its working folder.
      cwd: homedir(),
      // The output is written to the log already.
      env: { ...process.env, QUILLMAP_LOGGED: '1' },
      output,
    })
    child.onExit((code) => {
      if (own?.child === child) own = undefined
      if (quitting()) return
      const what = `engine exited (${code}); restarting`
      noteEvent(what)
      output.write(`[desktop] ${what}\n`)
      setTimeout(() => {
        output.end()
        if (!quitting()) start().catch((error) => noteEvent(`main process rejection: ${describe(error)}`))
      }, 1000)
    })
    return child
  }

  function start(): Promise<number> {
    const run = startEngine()
    starting = run
    const done = () => {
      if (starting === run) starting = undefined
    }
    run.then(done, done)
    return run
  }

  return {
    start,
    join: () => starting ?? start(),
    own: () => own !== undefined,
    stop() {
      if (!own) return undefined
      const { child } = own
      own = undefined
      const ended = new Promise<void>((resolve) => child.onExit(() => resolve()))
      child.stop()
      return Promise.race([ended, wait(2500, undefined, { ref: false })])
    },
  }
}

/** Whether a server can listen on the port. */
const free = (port: number): Promise<boolean> => succeeds(listen(port))

const anyPort = (): Promise<number> => listen(0)

function listen(port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.on('error', reject)
    server.listen(port, '127.0.0.1', () => {
      const address = server.address()
      server.close(() => resolve(typeof address === 'object' && address ? address.port : port))
    })
  })
}
