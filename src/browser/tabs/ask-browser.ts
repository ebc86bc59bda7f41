import { Agent, type IncomingHttpHeaders, request } from 'node:http'
import { text } from 'node:stream/consumers'

export interface BrowserAnswer {
  headers: IncomingHttpHeaders
  text: string
}

/** Who calls is looked up for each new connection, which takes some systems long. */
const agent = new Agent({ keepAlive: true })

/** Asks one of a browser's HTTP addresses; undefined when it isn't there, refuses, or takes longer than `waitMs`. */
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

/** Whether a browser answers on its debugging port. */
export const isAlive = async (port: number): Promise<boolean> => (await versionOf(port)) !== undefined

/** What a browser tells of itself. */
export const versionOf = (port: number): Promise<BrowserAnswer | undefined> =>
  askBrowser(port, '/json/version', { waitMs: 800 })
