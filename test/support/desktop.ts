import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'
import { PKG_ROOT } from '../../src/base/state/home.ts'
import { scratchFolder } from './scratch.ts'
import type { StandInFacts } from './stand-in/facts.ts'

/** A line that the stand-in wrote. */
export type Said = Record<string, unknown> & { call: string }

export interface TestDesktop {
  /** Resolves to the next line of this kind after the one returned last. `like` filters the lines. */
  next(call: string, like?: (said: Said) => boolean): Promise<Said>
  /** Sends a command to the stand-in and returns its result. */
  act(what: string, members?: Record<string, unknown>): Promise<unknown>
  said: Said[]
  /** Resolves to the exit code. */
  ended: Promise<number>
}

/** Starts the desktop app without a desktop, with the test's state folder. It ends with the test. */
export function startDesktop(
  facts: Partial<StandInFacts> = {},
  { args = [], env = {} }: { args?: string[]; env?: NodeJS.ProcessEnv } = {},
): TestDesktop {
  const told = join(scratchFolder(), 'facts.json')
  writeFileSync(told, JSON.stringify({ window: 'none', ...facts }))
  const child = spawn(process.execPath, [join(PKG_ROOT, 'desktop/dist/stand-in.js'), ...args], {
    // The developer's login shell would set another `PATH`.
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
        // All output has been read by then.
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
