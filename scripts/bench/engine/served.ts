import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { WorkItem } from '../../../common/records/work.ts'
import { longChange } from '../analysis/long-change.ts'
import { freePort } from '../input/free-port.ts'
import type { BenchInput } from '../input/input.ts'
import { analyzeAll } from '../input/open-engine.ts'
import { startEngine } from '../input/own-process.ts'
import type { Row } from '../input/row.ts'

interface Served {
  ask(path: string, body?: object): Promise<ArrayBuffer>
  /** The port on which the engine expects the agents' browser. */
  browserPort: number
  /** The change with 200,000 lines. */
  long: WorkItem
  /** The engine's peak memory until it had analyzed all changes, in megabytes. */
  peak: number
}

let known: Promise<Served> | undefined

export const served = (input: BenchInput): Promise<Served> => (known ??= start(input))

/** Starts an engine, and waits until it has analyzed 41 changes, one of them with 200,000 lines. */
async function start(input: BenchInput): Promise<Served> {
  const long = longChange(input)
  const port = await freePort()
  const env = { QUILLMAP_BROWSER_PORT: String(port) }
  const engine = startEngine(join(input.folder, 'served'), [input.busy, long], env)
  const ask = async (path: string, body?: object) =>
    (await engine.ask(path, body && JSON.stringify(body))).arrayBuffer()
  let peak = 0
  const changes = await analyzeAll(engine, 41, () => {
    peak = Math.max(peak, engine.memory())
  })
  const change = changes.find(({ path }) => path === long)!
  await ask(`/api/analysis?s=${change.id}`)
  return { ask, browserPort: port + 1, long: change, peak: Math.max(peak, engine.memory()) }
}

/** In megabytes. */
export const peakMemory = async (input: BenchInput): Promise<number> => Math.round((await served(input)).peak)

export const analysisAgain: Row = {
  name: 'requesting the analysis of 200,000 lines again',
  against: 'as many bytes from a bare server',
  async measure(input) {
    const { ask, long } = await served(input)
    const start = performance.now()
    await ask(`/api/analysis?s=${long.id}`)
    return performance.now() - start
  },
  async unavoidable(input) {
    const { ask, long } = await served(input)
    const bytes = Buffer.alloc((await ask(`/api/analysis?s=${long.id}`)).byteLength, 'x')
    const server = createServer((_request, response) => response.end(bytes)).listen(0, '127.0.0.1')
    await new Promise((resolve) => server.once('listening', resolve))
    const start = performance.now()
    await (await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)).arrayBuffer()
    const took = performance.now() - start
    server.close()
    return took
  },
}

/** Returns the median time of this many requests, in milliseconds. They are sent one after another. */
export async function medianOf(count: number, ask: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let n = 0; n < count; n++) {
    const start = performance.now()
    await ask()
    times.push(performance.now() - start)
  }
  return times.sort((a, b) => a - b)[count >> 1]!
}

export const notices: Row = {
  name: 'the median of 500 notices that an agent works in a folder',
  against: 'a request that ends in 404',
  async measure(input) {
    const { ask } = await served(input)
    return medianOf(500, () => ask('/api/notify', { cwd: input.worktrees[7], agent: 'codex' }))
  },
  async unavoidable(input) {
    const { ask } = await served(input)
    return medianOf(500, () => ask('/api/none', {}))
  },
}
