import type { EngineEvents } from '../../../common/records/engine-events.ts'
import { desktop } from '../state/state.ts'
import { greetEngine } from './requests.ts'

/** "again" is an open connection after a lost one, perhaps to another engine. */
export type Connection = 'open' | 'again' | 'lost'

type Listener = (data: never) => void

const RETRY_AFTER = 1500

const listeners = new Map<string, Listener[]>()
const watchers: ((state: Connection) => void)[] = []

/** Hears an event of the engine; several listeners are called in the order of registration. */
export function onEngine<K extends keyof EngineEvents>(name: K, run: (data: EngineEvents[K]) => void): void {
  listeners.set(name, [...(listeners.get(name) ?? []), run])
}

export function onConnection(run: (state: Connection) => void): void {
  watchers.push(run)
}

/**
 * Does the first load, again until it succeeds, and then hears the engine for as long as the page lives. Call it once,
 * after all listeners are set.
 */
export async function followEngine(firstLoad: () => Promise<void>): Promise<never> {
  for (;;) {
    try {
      await firstLoad()
      break
    } catch (error) {
      console.warn(error)
      tell('lost')
      await anotherTry()
    }
  }
  for (let state: Connection = 'open'; ; state = 'again') {
    await listen(() => tell(state))
    tell('lost')
    await anotherTry()
  }
}

async function anotherTry(): Promise<void> {
  do await new Promise((done) => setTimeout(done, RETRY_AFTER))
  while (!(await greetEngine()))
}

/** Hands out the engine's events until the connection breaks. */
function listen(opened: () => void): Promise<void> {
  return new Promise((broken) => {
    const source = new EventSource(`/api/events${desktop ? '?desktop=1' : ''}`)
    source.onopen = opened
    source.onerror = () => {
      // Left to itself the source tries again, but gives up for good when a restarted engine refuses its cookie.
      source.close()
      broken()
    }
    for (const [name, runs] of listeners) {
      source.addEventListener(name, ({ data }) => {
        const value = JSON.parse(data) as never
        for (const run of runs) guarded(() => run(value))
      })
    }
  })
}

function tell(state: Connection): void {
  for (const run of watchers) guarded(() => run(state))
}

/** A listener that fails is reported, and doesn't keep the news from the others. */
function guarded(run: () => void): void {
  try {
    run()
  } catch (error) {
    reportError(error)
  }
}
