import { onTestFinished } from 'vitest'
import { type Engine, serve } from '../../src/server/server.ts'
import { changeRepos } from '../../src/work/change/work-state.ts'

export interface TestEngine extends Engine {
  /** The address of its page. */
  url: string
  /** Asks one of its addresses with the run's token. */
  ask(path: string, init?: RequestInit): Promise<Response>
  /** Asks, or posts the data, and gives the status with the answer's JSON. */
  call(path: string, data?: object): Promise<[status: number, answer: unknown]>
}

/** Starts an engine on a free port (or the one given), in this process; it stops when the test is over. */
export async function startEngine(options: Parameters<typeof serve>[0] = {}): Promise<TestEngine> {
  const engine = serve({ port: 0, ...options })
  onTestFinished(async () => {
    await engine.close()
    // The next test's engine would otherwise watch and read this one's repositories, too.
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
