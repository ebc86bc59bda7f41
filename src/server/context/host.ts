import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { Account } from '../../account/sign-in/account.ts'
import { UsageEvents } from '../../account/usage/usage-events.ts'
import type { AiTextsOptions } from '../../ai/texts.ts'
import { WorkTracker } from '../../work/work-tracker.ts'
import { isAllowed, loopbackHosts } from './access.ts'
import { createEventStreams, type EventStreams } from './events.ts'
import { createReviewRuns, type ReviewRuns } from './review-runs.ts'

export interface EngineOptions extends AiTextsOptions {
  /** Repositories to watch in addition to the saved ones. */
  repos?: readonly string[]
  /** 0 lets the system pick a free port. */
  port?: number
  /** Overrides the agent command that a repository configures. */
  agent?: string
  /** Opens the page in the user's browser once the engine is listening. */
  open?: boolean
  /** False for an engine that must leave no trace. */
  persist?: boolean
  /** Time for Codex to start on a queued message before the message counts as missed. */
  pickupMs?: number
  account?: Account
  usage?: UsageEvents
}

/** The engine's own part of the context: access control, the tracker and the event streams. */
export interface Host extends EventStreams {
  readonly agentCommand?: string
  readonly open: boolean
  readonly persist: boolean
  readonly tracker: WorkTracker
  readonly account: Account
  readonly usage: UsageEvents
  readonly reviews: ReviewRuns
  /** Returns the changes as the pages see them. */
  readonly listed: () => WorkItem[]
  /** Allows its holder to start agents as the user who runs the engine. Only the engine file contains it. */
  readonly token: string
  /** The value of the page's cookie. */
  readonly cookie: string
  /** The allowed `Host` values. */
  readonly loopback: ReadonlySet<string>
  readonly allowed: (request: IncomingMessage) => Promise<boolean>
  readonly port: number
  /** Sets the port that the system picked. */
  takePort(port: number): void
}

/** `listed` comes from the caller, since it combines data of all parts of the engine. */
export function createHost(options: EngineOptions, listed: () => WorkItem[]): Host {
  const { agent: agentCommand, open = false, persist = true } = options
  const streams = createEventStreams()
  const tracker = new WorkTracker({ repos: options.repos, persist })
  const token = randomBytes(24).toString('hex')
  const cookie = randomBytes(24).toString('hex')
  const loopback = new Set<string>()
  let port = options.port ?? DEFAULT_PORT
  const takePort = (taken: number) => {
    port = taken
    loopback.clear()
    for (const host of loopbackHosts(port)) loopback.add(host)
  }
  takePort(port)
  const account = options.account ?? new Account({ required: persist })
  return {
    agentCommand,
    open,
    persist,
    tracker,
    account,
    // Without an account backend, this is someone's own build, which sends no usage events.
    usage: options.usage ?? new UsageEvents({ enabled: account.required, who: () => account.currentPerson() }),
    ...streams,
    reviews: createReviewRuns(tracker, streams.send),
    listed,
    token,
    cookie,
    loopback,
    allowed: (request) => isAllowed(request, { port, token, cookie, loopback }),
    get port() {
      return port
    },
    takePort,
  }
}
