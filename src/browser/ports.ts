import { isOthersPort } from '../base/programs/owners.ts'
import { home } from '../base/state/home.ts'
import { readJson, writeJson } from '../base/state/json-file.ts'

/** Default port for agents. Another one is used if another user of the machine has it. */
export const BROWSER_PORT = Number(process.env.QUILLMAP_BROWSER_PORT) || 9333

export interface BrowserPorts {
  /** Port for agents. */
  readonly port: number
  /** The browser's own debugging port. */
  readonly browserPort: number
}

export interface OwnPorts extends BrowserPorts {
  /** Switches to other ports if another user of the machine has these. Returns whether it did. */
  findOwn(): Promise<boolean>
}

/** Another port is used permanently, since it is in the agents' settings. */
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
