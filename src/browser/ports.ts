import { isOthersPort } from '../base/programs/owners.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'

/** Where agents reach the browser, unless another user of the machine has their own there. */
export const BROWSER_PORT = Number(process.env.QUILLMAP_BROWSER_PORT) || 9333

export interface BrowserPorts {
  /** Where agents connect. */
  readonly port: number
  /** The browser's own debugging port. */
  readonly browserPort: number
}

export interface OwnPorts extends BrowserPorts {
  /** Takes other ports where another user of the machine holds these, and tells whether it did. */
  findOwn(): Promise<boolean>
}

/** Agents' settings name the port: once another one was taken, it stays. */
interface Stored {
  instead?: unknown
  port?: unknown
}

const TRIES = 50

export function createPorts(): OwnPorts {
  const file = home('browser-port.json')
  const stored = readJson<Stored>(file, {})
  let port = stored.instead === BROWSER_PORT && typeof stored.port === 'number' ? stored.port : BROWSER_PORT
  const isOthers = async (at: number) => (await isOthersPort(at)) || isOthersPort(at + 1)
  return {
    get port() {
      return port
    },
    get browserPort() {
      return port + 1
    },
    async findOwn() {
      if (!(await isOthers(port))) return false
      for (let at = BROWSER_PORT; at < BROWSER_PORT + 2 * TRIES; at += 2) {
        if (await isOthers(at)) continue
        port = at
        writeJson(file, { instead: BROWSER_PORT, port })
        return true
      }
      return false
    },
  }
}
