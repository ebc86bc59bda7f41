import { onTestFinished } from 'vitest'
import { type Engine, serve } from '../../src/server/server.ts'
import { changeRepos } from '../../src/work/change/work-state.ts'

export interface TestEngine extends Engine {
  url: string
  /** Sends a request with the engine's token. */
  ask(path: string, init?: RequestInit): Promise<Response>
  /** Sends a GET request, or a POST request if there is data. Returns the status and the parsed response. */
  call(path: string, data?: object): Promise<[status: number, answer: unknown]>
}

/** Starts an engine in this process, on a free port by default. It stops when the test ends. */
export async function startEngine(options: Parameters<typeof serve>[0] = {}): Promise<TestEngine> {
  const engine = serve({ port: 0, ...options })
  onTestFinished(async () => {
    await engine.close()
    // Otherwise the next test's engine would watch this one's repositories too.
    changeRepos(() => [])
  })
  const url = `http://localhost:${await engine.ready}`
  const ask = (path: string, init: RequestInit = {}) =>
    fetch(url + path, { ...init, headers: { 'x-quillmap-token': engine.token, ...init.headers } })
  const call = async (path: string, data?: object): Promise<[number, unknown]> => {
    const answer = await ask(path, data && { method: 'POST', body: JSON.stringify(data) })
    return [answer.status, await answer.json()]
  }
  return { ...engine, url, ask, call }
}
