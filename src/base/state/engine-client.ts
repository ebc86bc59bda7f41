import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { type Address, type BodyOf, type EngineUrl, engineUrl } from '../../../common/engine-api.ts'
import { changedAt } from '../files/paths.ts'
import { isOwnProcess, isSinceBoot } from '../programs/processes.ts'
import { home } from './home.ts'

// Agents wait for the programs that import this module, so it must load quickly.

const PROOF_MS = 500

export interface EngineAddress {
  port: number
  token: string
}

/** The content of the file by which other programs find the engine. */
export interface RunningEngine extends EngineAddress {
  pid?: number
}

export const engineFile = () => home('server.json')

export interface EngineAnswer {
  status: number
  text: string
}

/**
 * Returns the running engine. Once it has ended, another user of this machine may listen on its port, and would get the
 * agents' events and could answer them.
 */
export function findEngine(): RunningEngine | undefined {
  const named = namedEngine()
  const writtenAt = changedAt(engineFile())
  return named?.pid && isOwnProcess(named.pid) && isSinceBoot(writtenAt) ? named : undefined
}

/** Like `findEngine`, but also works in a sandbox or container, where the engine's process is invisible. */
export async function reachEngine(): Promise<RunningEngine | undefined> {
  const engine = namedEngine()
  return findEngine() ?? (engine && (await knowsToken(engine)) ? engine : undefined)
}

async function knowsToken({ port, token }: EngineAddress): Promise<boolean> {
  const { randomUUID } = await import('node:crypto')
  const challenge = randomUUID()
  try {
    // Without the token, since another program may have the port.
    const { text } = await getFromEngine({ port, token: '' }, `/proof?of=${challenge}`, PROOF_MS)
    return text === (await proofOf(token, challenge))
  } catch {
    return false
  }
}

/** Returns what only an engine with this token can answer to a challenge. */
export async function proofOf(token: string, challenge: string): Promise<string> {
  // Loading this module takes longer than everything else that hooks load.
  const { createHmac } = await import('node:crypto')
  return createHmac('sha256', token).update(challenge).digest('hex')
}

/** Returns the engine that was started last, even if it has ended. */
export function namedEngine(): RunningEngine | undefined {
  try {
    const { port, token, pid } = JSON.parse(readFileSync(engineFile(), 'utf8')) as Partial<RunningEngine>
    return port && token ? { port, token, pid } : undefined
  } catch {
    return undefined
  }
}

/** Rejects with a message for the user if the engine can't be reached or takes longer than `waitMs`. */
export function postToEngine<A extends Address>(
  engine: EngineAddress,
  url: EngineUrl<A>,
  data: BodyOf<A>,
  waitMs: number,
): Promise<EngineAnswer> {
  return ask(engine, 'POST', url, JSON.stringify(data), waitMs)
}

export function getFromEngine(engine: EngineAddress, path: string, waitMs: number): Promise<EngineAnswer> {
  return ask(engine, 'GET', path, undefined, waitMs)
}

/** The engine's file may be outdated, and its port may belong to another program. */
export async function isAnswering(engine: EngineAddress, waitMs: number): Promise<boolean> {
  try {
    return (await getFromEngine(engine, engineUrl('GET /api/sessions'), waitMs)).status === 200
  } catch {
    return false
  }
}

function ask(
  { port, token }: EngineAddress,
  method: 'GET' | 'POST',
  path: string,
  body: string | undefined,
  waitMs: number,
): Promise<EngineAnswer> {
  return new Promise((resolve, reject) => {
    const headers = { 'content-type': 'application/json', 'x-quillmap-token': token }
    // The default agent would keep the connection open for further requests.
    const asked = request({ host: '127.0.0.1', port, path, method, headers, agent: false }, (answer) => {
      const chunks: Buffer[] = []
      answer.on('data', (chunk: Buffer) => chunks.push(chunk))
      answer.on('error', fail)
      answer.on('end', () => {
        clearTimeout(timer)
        resolve({ status: answer.statusCode ?? 0, text: Buffer.concat(chunks).toString() })
      })
    })
    const timer = setTimeout(() => {
      reject(new Error(`Quillo on :${port} didn't answer in ${waitMs}ms`))
      asked.destroy()
    }, waitMs)
    function fail(error: Error): void {
      clearTimeout(timer)
      reject(new Error(`couldn't reach Quillo on :${port}: ${error.message}`, { cause: error }))
    }
    asked.on('error', fail)
    asked.end(body)
  })
}
