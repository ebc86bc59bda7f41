import { Agent, type IncomingHttpHeaders, request } from 'node:http'
import { text } from 'node:stream/consumers'

export interface BrowserAnswer {
  headers: IncomingHttpHeaders
  text: string
}

/** Reuses connections, since the caller of each new one must be identified. On some systems, that is slow. */
const agent = new Agent({ keepAlive: true })

/** Returns undefined if the browser isn't running, refuses, or doesn't answer within `waitMs`. */
export function askBrowser(
  port: number,
  path: string,
  { method = 'GET', waitMs }: { method?: string; waitMs: number },
): Promise<BrowserAnswer | undefined> {
  return new Promise((resolve) => {
    const signal = AbortSignal.timeout(waitMs)
    const asked = request({ host: '127.0.0.1', port, path, method, signal, agent }, async (answer) => {
      const said = await text(answer).catch(() => undefined)
      const isGood = said !== undefined && answer.statusCode === 200
      resolve(isGood ? { headers: answer.headers, text: said } : undefined)
    })
    asked.on('error', () => resolve(undefined))
    asked.end()
  })
}

export const isAlive = async (port: number): Promise<boolean> => (await versionOf(port)) !== undefined

export const versionOf = (port: number): Promise<BrowserAnswer | undefined> =>
  askBrowser(port, '/json/version', { waitMs: 800 })
