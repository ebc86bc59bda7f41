import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { hideSecrets } from '../../../src/base/secrets.ts'
import { writeJson } from '../../../src/base/state/json-file.ts'
import { moduleText } from '../input/code.ts'
import type { BenchInput } from '../input/input.ts'
import { type EngineProcess, startEngine } from '../input/own-process.ts'
import type { Row } from '../input/row.ts'

const STEPS = 300
const LINES = 800
const LINE_LENGTH = 80

interface Step {
  file: string
  text: string
  hunks: { oldStart: number; newStart: number; lines: [type: string, text: string][] }[]
}

/** Returns the largest walkthrough that can be shared, with realistic lines. */
function largestWalk(): Step[] {
  const modules = Array.from({ length: 100 }, (_, n) => moduleText(n))
  const code = modules.join(' ').replace(/\s+/g, ' ')
  const lineOf = (n: number) => code.slice((n * 79) % (code.length - LINE_LENGTH)).slice(0, LINE_LENGTH)
  return Array.from({ length: STEPS }, (_, step) => {
    const lines = Array.from({ length: LINES }, (_, n): [string, string] => ['+', lineOf(step * LINES + n)])
    return { file: `src/file-${step}.ts`, text: 'It adds this.', hunks: [{ oldStart: 0, newStart: 1, lines }] }
  })
}

/** The body of the request that shares it. It is created only once, so that this isn't measured. */
let request: Uint8Array | undefined
const requestBody = () => {
  request ??= Buffer.from(JSON.stringify({ walk: 'largest', walkthrough: { title: 'Orders', steps: largestWalk() } }))
  return request
}

interface Engine extends Pick<EngineProcess, 'ask' | 'memory'> {
  /** The memory before anything was shared, in megabytes. */
  idle: number
}

let known: Promise<Engine> | undefined

const engineOf = ({ folder }: BenchInput) => (known ??= start(join(folder, 'sharing')))

/** Starts an engine with a signed-in user. */
async function start(state: string): Promise<Engine> {
  const backend = createServer(async (request, response) => {
    await buffer(request)
    response.end(JSON.stringify({ id: 'shared', access_token: 'access', refresh_token: 'refresh', expires_in: 3600 }))
  })
  await once(backend.listen(0, '127.0.0.1'), 'listening')
  backend.unref()
  writeJson(join(state, 'account-token.json'), { refreshToken: 'refresh' })
  const QUILLMAP_SUPABASE_URL = `http://127.0.0.1:${(backend.address() as AddressInfo).port}`
  const { ask: send, memory } = startEngine(state, [], { QUILLMAP_SUPABASE_URL, QUILLMAP_SUPABASE_KEY: 'key' })
  const ask: EngineProcess['ask'] = async (path, body) => {
    const answer = await send(path, body)
    if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`)
    await answer.arrayBuffer()
    return answer
  }
  while (!(await ask('/api/sessions').catch(() => null))) await wait(50)
  return { ask, memory, idle: memory() }
}

/** Shares the walkthrough, and returns how long that took, in milliseconds. The link is deleted again. */
async function share(input: BenchInput): Promise<number> {
  const { ask } = await engineOf(input)
  const body = requestBody()
  const start = performance.now()
  await ask('/api/account/share', body)
  const took = performance.now() - start
  await ask('/api/account/unshare', Buffer.from('{"walk":"largest"}'))
  return took
}

export const sharing: Row = {
  name: 'sharing the largest walkthrough',
  measure: share,
  against: 'hiding the secrets in its lines',
  async unavoidable() {
    // Copy the lines, because searching the slices of one long string is slower.
    const steps: Step[] = JSON.parse(JSON.stringify(largestWalk()))
    const lines = steps.flatMap(({ hunks }) => hunks.flatMap((hunk) => hunk.lines))
    const start = performance.now()
    for (const [, text] of lines) hideSecrets(text)
    return performance.now() - start
  },
}

export const waitWhileSharing: Row = {
  name: 'the longest wait of another request meanwhile',
  async measure(input) {
    const { ask } = await engineOf(input)
    let shared = false
    const sharing = share(input).finally(() => {
      shared = true
    })
    let longest = 0
    while (!shared) {
      const start = performance.now()
      await ask('/api/account/shares')
      longest = Math.max(longest, performance.now() - start)
      await wait(5)
    }
    await sharing
    return longest
  },
  against: 'a twentieth of that share',
  unavoidable: async (input) => (await share(input)) / 20,
}

/** Returns the additional peak memory of the engine while it shares, in megabytes. */
export async function sharingMemory(input: BenchInput): Promise<number> {
  const { memory, idle } = await engineOf(input)
  let peak = 0
  const timer = setInterval(() => {
    peak = Math.max(peak, memory())
  }, 20)
  await share(input)
  clearInterval(timer)
  return Math.round(peak - idle)
}
