import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'
import { PKG_ROOT } from '../../src/base/state/home.ts'
import { scratchFolder } from './scratch.ts'
import type { StandInFacts } from './stand-in/facts.ts'

/** A line that the app's stand-in said. */
export type Said = Record<string, unknown> & { call: string }

export interface TestDesktop {
  /** The next line of that kind, counted from the last one that was asked for; `like` picks among them. */
  next(call: string, like?: (said: Said) => boolean): Promise<Said>
  /** Says a line to the stand-in, and gives what came of it. */
  act(what: string, members?: Record<string, unknown>): Promise<unknown>
  /** All that was said so far. */
  said: Said[]
  /** Resolves when the app has ended. */
  ended: Promise<number>
}

/** Starts the desktop app without a desktop, and ends it with the test. It uses the test's own state folder. */
export function startDesktop(
  facts: Partial<StandInFacts> = {},
  { args = [], env = {} }: { args?: string[]; env?: NodeJS.ProcessEnv } = {},
): TestDesktop {
  const told = join(scratchFolder(), 'facts.json')
  writeFileSync(told, JSON.stringify({ window: 'none', ...facts }))
  const child = spawn(process.execPath, [join(PKG_ROOT, 'desktop/dist/stand-in.js'), ...args], {
    // The login shell of whoever runs the tests would bring its own search path.
    env: { ...process.env, SHELL: '/bin/sh', QUILLO_STANDIN: told, ...env },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const said: Said[] = []
  const waiting = new Set<() => void>()
  let read = 0
  let id = 0
  createInterface({ input: child.stdout }).on('line', (line) => {
    said.push(JSON.parse(line))
    for (const look of [...waiting]) look()
  })
  const ended = new Promise<number>((resolve) => {
    child.on('close', (code) => resolve(code ?? 1))
  })
  onTestFinished(async () => {
    child.stdin.end()
    await ended
  })

  function waitFor(find: () => Said | undefined): Promise<Said> {
    return new Promise((resolve, reject) => {
      const look = () => {
        const found = find()
        if (!found) return
        waiting.delete(look)
        resolve(found)
      }
      waiting.add(look)
      look()
      void ended.then(() => {
        // Whatever was said last is read by then.
        if (waiting.has(look)) reject(new Error(`The app ended. It said: ${JSON.stringify(said)}`))
      })
    })
  }

  return {
    said,
    ended,
    next: (call, like = () => true) =>
      waitFor(() => {
        const at = said.findIndex((one, place) => place >= read && one.call === call && like(one))
        if (at < 0) return undefined
        read = at + 1
        return said[at]
      }),
    async act(what, members = {}) {
      const mine = ++id
      child.stdin.write(`${JSON.stringify({ do: what, id: mine, ...members })}\n`)
      const { value, error } = await waitFor(() => said.find((one) => one.call === 'result' && one.id === mine))
      if (error !== undefined) throw new Error(String(error))
      return value
    },
  }
}
