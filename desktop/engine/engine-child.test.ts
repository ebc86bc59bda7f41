import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { engineFile } from '../../src/base/state/engine-client.ts'
import type { Shell } from '../shell/shell.ts'
import { createEngineChild } from './engine-child.ts'

// Other tests may use the default port.
vi.mock('../../common/engine-port.ts', () => ({ DEFAULT_PORT: -1 }))

test('finds an engine that had to move to another port', async () => {
  const ports: number[] = []
  const startChild: Shell['startChild'] = (_program, args) => {
    const port = Number(args.at(-1))
    ports.push(port)
    let exited = (_code: number) => {}
    const server = createServer((_, response) => response.end('{}')).listen(port, '127.0.0.1', () => {
      // Simulates that another program has taken the first port.
      if (ports.length === 1) exited(1)
      else writeFileSync(engineFile(), JSON.stringify({ port, token: 'token', pid: process.pid }))
    })
    onTestFinished(() => void server.close())
    return {
      onExit(run) {
        exited = run
      },
      stop() {},
    }
  }
  const engine = createEngineChild({ startChild } as Shell, () => false)
  const found = await engine.start()
  expect(ports).toHaveLength(2)
  expect([found, engine.own()]).toEqual([ports[1], true])
})
