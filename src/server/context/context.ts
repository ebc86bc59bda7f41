import type { EngineConfig } from '../../../common/records/settings.ts'
import type { Account } from '../../account/sign-in/account.ts'
import { type AgentBridge, createAgentBridge } from '../../agents/bridge.ts'
import { type HostedAI, useHostedAI } from '../../ai/models/model-settings.ts'
import { type AiTexts, createAiTexts } from '../../ai/texts.ts'
import { updateConfig } from '../../base/state/settings.ts'
import { type AgentsBrowser, createAgentsBrowser } from '../../browser/agents-browser.ts'
import { oncePerTurn } from './events.ts'
import { createHost, type EngineOptions, type Host } from './host.ts'
import { listedChanges } from './listed-changes.ts'
import { logErrors } from './log-errors.ts'

/** The engine's parts. Created once per engine and passed to every route. */
export interface EngineContext extends Host {
  readonly agents: AgentBridge
  readonly texts: AiTexts
  readonly browser: AgentsBrowser
}

export function createContext(options: EngineOptions): EngineContext {
  const answersSince = startOfAnswers(options.persist ?? true)
  const host = createHost(options, () => listedChanges(host.tracker.list(), { agents, texts, answersSince }))
  const texts: AiTexts = createAiTexts(host, options)
  const browser = createAgentsBrowser({ persist: host.persist, changes: () => host.tracker.list() })
  const agents: AgentBridge = createAgentBridge(host, {
    answersSince,
    pickupMs: options.pickupMs,
    stepEnded: texts.stepEnded,
    noteWorkDir: browser.noteWorkDir,
  })
  host.account.onSignedOut(() => host.send('account', {}))
  useHostedAI(hostedAI(host.account))
  connectEvents(host, texts)
  // Extends `host` instead of copying it: a copy would keep the old port when the system picks one.
  return Object.assign(host, { agents, texts, browser })
}

/** Returns the hosted AI for signed-in users, or undefined without an account backend. */
function hostedAI(account: Account): HostedAI | undefined {
  if (!account.required) return undefined
  return {
    baseUrl: account.aiUrl,
    token: (renew) => (renew ? account.renew() : account.token()),
    models: () => account.aiModels(),
  }
}

/** Returns the time since which agents' answers count as new: the first start on this machine. */
function startOfAnswers(persist: boolean): string {
  const now = new Date().toISOString()
  const config = updateConfig((before: EngineConfig & { openrouter?: unknown }) => {
    // Earlier versions stored an API key here.
    if (persist) delete before.openrouter
    return { ...before, answersSince: typeof before.answersSince === 'string' ? before.answersSince : now }
  })
  return config.answersSince ?? now
}

/** Logs the tracker's events and forwards them to the pages. */
function connectEvents({ tracker, send, listed, hasPages, usage }: Host, texts: AiTexts): void {
  tracker.on('log', (text) => console.log(`[quillmap] ${text}`))
  tracker.on('new-session', ({ repoName, branch, agent }) =>
    console.log(`[quillmap] new work: ${repoName} ${branch}${agent ? ` (${agent})` : ''}`),
  )
  tracker.on('new-session', ({ id }) => texts.onNewWork(id))
  tracker.on('sessions', oncePerTurn(logErrors(() => hasPages() && tracker.isSorted && send('sessions', listed()))))
  tracker.on('analysis', texts.onAnalysis)
  tracker.on('analysis', (event) => send('analysis', event))
  tracker.on('progress', (event) => send('progress', event))
  tracker.on('atlas', (event) => send('atlas', event))
  tracker.on('analysis-error', (event) => {
    send('analysis-error', event)
    usage.capture('analysis failed')
  })
}
