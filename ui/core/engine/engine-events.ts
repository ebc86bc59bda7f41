import { engineUrl } from '../../../common/engine-api.ts'
import type { EngineEvents } from '../../../common/records/engine-events.ts'
import { desktop } from '../state/state.ts'
import { onceUnneeded, pageId, shareNotifications, whenNeeded } from './attention.ts'
import { greetEngine } from './requests.ts'

/** "again" means reconnected, perhaps to a restarted engine. */
export type Connection = 'open' | 'again' | 'lost'

type Listener = (data: never) => void

const RETRY_AFTER = 1500

const listeners = new Map<string, Listener[]>()
const watchers: ((state: Connection) => void)[] = []

let isLost = false

/** Whether the engine has stopped or is restarting. A hidden page that has disconnected itself doesn't count. */
export const engineIsLost = (): boolean => isLost

/** Adds a listener for an event of the engine. */
export function onEngine<K extends keyof EngineEvents>(name: K, run: (data: EngineEvents[K]) => void): void {
  listeners.set(name, [...(listeners.get(name) ?? []), run])
}

export function onConnection(run: (state: Connection) => void): void {
  watchers.push(run)
}

/**
 * Runs the first load until it succeeds, then listens to the engine and reconnects forever. Call this once, after adding all
 * listeners.
 */
export async function followEngine(firstLoad: () => Promise<void>): Promise<never> {
  shareNotifications()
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
    const end = await listen(() => tell(state))
    if (end === 'unneeded') {
      await whenNeeded()
      if (await greetEngine()) continue
    }
    tell('lost')
    await anotherTry()
  }
}

async function anotherTry(): Promise<void> {
  do await new Promise((done) => setTimeout(done, RETRY_AFTER))
  while (!(await greetEngine()))
}

/**
 * Dispatches events until the connection breaks or the page is hidden for a while. Hidden pages disconnect because browsers
 * allow only six connections per host, shared by all tabs.
 */
function listen(opened: () => void): Promise<'broken' | 'unneeded'> {
  return new Promise((resolve) => {
    const source = new EventSource(engineUrl('GET /api/events', { page: pageId, desktop: desktop !== undefined }))
    const end = (why: 'broken' | 'unneeded') => {
      endWatch()
      // Reconnect ourselves: `EventSource` gives up when a restarted engine rejects its cookie.
      source.close()
      resolve(why)
    }
    const endWatch = onceUnneeded(() => end('unneeded'))
    source.onopen = opened
    source.onerror = () => end('broken')
    for (const [name, runs] of listeners) {
      source.addEventListener(name, ({ data }) => {
        const value = JSON.parse(data) as never
        for (const run of runs) guarded(() => run(value))
      })
    }
  })
}

function tell(state: Connection): void {
  isLost = state === 'lost'
  for (const run of watchers) guarded(() => run(state))
}

/** Reports errors of a listener without stopping the others. */
function guarded(run: () => void): void {
  try {
    run()
  } catch (error) {
    reportError(error)
  }
}
