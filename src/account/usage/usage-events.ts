import { randomUUID } from 'node:crypto'
import { USAGE_SERVICE } from '../../../common/build-settings.ts'
import type { Person } from '../../../common/records/account.ts'
import type { EventDetails, UsageEvent } from '../../../common/usage-events.ts'
import { home } from '../../base/state/home.ts'
import { readJson, writeJson } from '../../base/state/json-file.ts'
import { readConfig } from '../../base/state/settings.ts'
import { type AppInfo, appInfo } from './app-info.ts'
import { cleanUsage, type UsageProperties, type UsageSource } from './clean-usage.ts'
import { uuidv7 } from './uuid7.ts'

export interface UsageOptions {
  enabled?: boolean
  /** The key of the project at the usage service. Nothing is sent without one. */
  key?: string
  host?: string
  /** Whether the user has turned usage events off. Called for every event. */
  off?: () => boolean
  who?: () => Person | null
  file?: string
  app?: AppInfo
  /** How long to wait for more events before sending them. */
  delayMs?: number
  now?: () => number
  fetch?: typeof fetch
}

/** The content of `usage.json`. */
interface UsageState {
  /** Identifies this installation. */
  installId?: string
  /** The id of the user to whom the installation was last linked. */
  identified?: string
  /** The version that ran last. */
  lastVersion?: string
}

interface QueuedEvent {
  event: string
  distinct_id: string
  timestamp: string
  properties: object
}

const MOST_WAITING = 100
const ENOUGH_TO_SEND = 20
const SEND_MS = 10_000
// As defined by the usage service.
const SESSION_MS = 30 * 60 * 1000
const ID = /^[\da-f-]{36}$/

/** Whether the user has turned usage events off, by an environment variable or in the settings. */
export function usageIsOff(): boolean {
  return /^(?:off|0|false|no)$/i.test(process.env.QUILLMAP_USAGE ?? '') || readConfig().usageOff === true
}

/**
 * Sends usage events from a fixed list to Quillo's developers, in batches. Drops events that can't be sent, and only
 * logs that.
 */
export class UsageEvents {
  readonly #enabled: boolean
  readonly #options: Required<Omit<UsageOptions, 'enabled' | 'app'>>
  readonly #app: () => AppInfo
  #queue: QueuedEvent[] = []
  #timer: NodeJS.Timeout | undefined
  #failed = false
  #session: { id: string; last: number } | undefined
  /** Changes that couldn't be written to the file. */
  #unsaved: UsageState = {}

  constructor(options: UsageOptions = {}) {
    const { enabled = true, key = USAGE_SERVICE.key, host = USAGE_SERVICE.host, app } = options
    this.#enabled = enabled && key !== ''
    this.#options = {
      key,
      host: host.replace(/\/$/, ''),
      off: options.off ?? usageIsOff,
      who: options.who ?? (() => null),
      file: options.file ?? home('usage.json'),
      delayMs: options.delayMs ?? 10_000,
      now: options.now ?? Date.now,
      fetch: options.fetch ?? fetch,
    }
    this.#app = () => app ?? appInfo()
    if (this.#enabled) this.#noteVersion()
  }

  /**
   * Queues an event. Returns false if it wasn't accepted. The page may only send events that the list permits for it.
   */
  capture<E extends UsageEvent>(event: E, ...details: EventDetails<E>): boolean
  capture(event: string, properties: unknown, from: 'page'): boolean
  capture(event: string, properties?: unknown, from: UsageSource = 'engine'): boolean {
    if (!this.#enabled || this.#options.off()) return false
    const clean = cleanUsage(event, properties, from)
    if (!clean || this.#queue.length >= MOST_WAITING) return false
    const installId = this.#installId()
    const person = this.#options.who()
    const personId = person?.id && ID.test(person.id) ? person.id : undefined
    if (person && personId && this.#state().identified !== personId) {
      this.#push('$identify', personId, { $anon_distinct_id: installId, $set: nameOf(person) })
      this.#save({ identified: personId })
    }
    this.#push(event, personId ?? installId, clean)
    return true
  }

  /** Links later events to a new installation id, so that the next user isn't taken for the previous one. */
  reset(): void {
    if (!this.#enabled) return
    this.#save({ installId: randomUUID(), identified: undefined })
    this.#session = undefined
  }

  /** Sends all waiting events in one request. Resolves when it has ended, even if it has failed. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const batch = this.#queue
    this.#queue = []
    const { host, key, off, fetch } = this.#options
    if (batch.length === 0 || off()) return
    try {
      const answer = await fetch(`${host}/batch/`, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ api_key: key, batch }),
        signal: AbortSignal.timeout(SEND_MS),
      })
      await answer.body?.cancel()
      if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
      this.#failed = false
    } catch (error) {
      if (!this.#failed) console.log(`[quillmap] usage events not sent: ${(error as Error).message}`)
      this.#failed = true
    }
  }

  #push(event: string, id: string, own: UsageProperties | object): void {
    const now = this.#options.now()
    const { version, os, osVersion, arch, channel, build } = this.#app()
    const properties = {
      ...own,
      distinct_id: id,
      $session_id: this.#sessionId(now),
      $lib: 'quillo',
      $lib_version: version,
      $app_version: version,
      $os: os,
      ...(osVersion && { $os_version: osVersion }),
      arch,
      channel,
      build,
    }
    this.#queue.push({ event, distinct_id: id, timestamp: new Date(now).toISOString(), properties })
    if (this.#queue.length >= ENOUGH_TO_SEND) void this.flush()
    else this.#timer ??= setTimeout(() => void this.flush(), this.#options.delayMs).unref()
  }

  #sessionId(time: number): string {
    const running = this.#session && time - this.#session.last <= SESSION_MS
    const id = running ? this.#session!.id : uuidv7(time)
    this.#session = { id, last: time }
    return id
  }

  #installId(): string {
    const { installId } = this.#state()
    if (typeof installId === 'string' && ID.test(installId)) return installId
    const fresh = randomUUID()
    this.#save({ installId: fresh })
    return fresh
  }

  #noteVersion(): void {
    const { lastVersion } = this.#state()
    const { version } = this.#app()
    if (lastVersion === version) return
    if (lastVersion) this.capture('app updated', { from: lastVersion })
    this.#save({ lastVersion: version })
  }

  #state(): UsageState {
    return { ...readJson<UsageState>(this.#options.file, {}), ...this.#unsaved }
  }

  #save(patch: UsageState): void {
    try {
      writeJson(this.#options.file, { ...this.#state(), ...patch }, { mode: 0o600 })
      this.#unsaved = {}
    } catch {
      // Not fatal: without the file, the next start only counts as a new installation.
      this.#unsaved = { ...this.#unsaved, ...patch }
    }
  }
}

function nameOf({ email, firstName, lastName }: Person): { email: string; name?: string } {
  const name = `${firstName} ${lastName}`.trim()
  return name ? { email, name } : { email }
}
