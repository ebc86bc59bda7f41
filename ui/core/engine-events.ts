import type { EngineEvents } from '../../common/records/engine-events.ts'
import { greetEngine } from './requests.ts'

/** "again" is an open connection after a lost one, perhaps to another engine. */
type Connection = 'open' | 'again' | 'lost'

type Listener = (data: never) => void

const RETRY_AFTER = 1500

const listeners = new Map<string, Listener[]>()
const watchers: ((state: Connection) => void)[] = []

export function onEngine<K extends keyof EngineEvents>(name: K, run: (data: EngineEvents[K]) => void): void {
  listeners.set(name, [...(listeners.get(name) ?? []), run])
}

export function onConnection(run: (state: Connection) => void): void {
  watchers.push(run)
}

/**
 * Keeps the page connected for as long as it lives; call it once, after the listeners are set. Each connection begins
 * with `load`, so that what it brings is never newer than the first event.
 */
export async function followEngine(load: () => Promise<void>): Promise<never> {
  let before = false
  const opened = () => {
    tell(before ? 'again' : 'open')
    before = true
  }
  for (;;) {
    try {
      await load()
      await stream(opened)
    } catch (error) {
      console.warn(error)
    }
    tell('lost')
    do await new Promise((done) => setTimeout(done, RETRY_AFTER))
    while (!(await greetEngine()))
  }
}

/** Hands out the engine's events until the stream breaks. */
function stream(opened: () => void): Promise<void> {
  return new Promise((broken) => {
    const source = new EventSource('/api/events')
    source.onopen = opened
    source.onerror = () => {
      // Left to itself the source tries again, but gives up for good when a restarted engine refuses its cookie.
      source.close()
      broken()
    }
    for (const [name, runs] of listeners) {
      source.addEventListener(name, ({ data }) => {
        const value = JSON.parse(data) as never
        for (const run of runs) run(value)
      })
    }
  })
}

function tell(state: Connection): void {
  for (const run of watchers) run(state)
}
