import type { EngineEvents } from '../../../common/records/engine-events.ts'
import { desktop } from '../state/state.ts'
import { onceUnneeded, pageId, shareNotifications, whenNeeded } from './attention.ts'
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
 * Hands out the engine's events until the connection breaks, or nobody needs them: a browser gives all its pages together
 * six connections to the engine, and each stream holds one.
 */
function listen(opened: () => void): Promise<'broken' | 'unneeded'> {
  return new Promise((resolve) => {
    const source = new EventSource(`/api/events?page=${pageId}${desktop ? '&desktop=1' : ''}`)
    const end = (why: 'broken' | 'unneeded') => {
      endWatch()
      // Left to itself the source tries again, but gives up for good when a restarted engine refuses its cookie.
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
