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

/** All that the engine's parts share, made once for each engine and handed to every route group. */
export type EngineContext = Host & AgentBridge & AiTexts & AgentsBrowser

/** Puts the parts together. Each is made by its own room from what it needs of the others. */
export function createContext(options: EngineOptions): EngineContext {
  const answersSince = startOfAnswers(options.persist ?? true)
  const host = createHost(options, () => listedChanges(host.tracker.list(), { ...bridge, ...texts, answersSince }))
  const texts: AiTexts = createAiTexts(host, options)
  const browser = createAgentsBrowser({ persist: host.persist, changes: () => host.tracker.list() })
  const bridge: AgentBridge = createAgentBridge(host, {
    answersSince,
    pickupMs: options.pickupMs,
    stepEnded: texts.stepEnded,
    noteWorkDir: browser.noteWorkDir,
  })
  host.account.onSignedOut(() => host.send('account', {}))
  useHostedAI(hostedAI(host.account))
  connectEvents(host, texts)
  // Not a copy: the port changes when the system picks one.
  return Object.assign(host, bridge, texts, browser)
}

/** The AI that those who sign in may ask. */
function hostedAI(account: Account): HostedAI | undefined {
  if (!account.required) return undefined
  return {
    baseUrl: account.aiUrl,
    token: (renew) => (renew ? account.renew() : account.token()),
    models: () => account.aiModels(),
  }
}

/** From when on agents' answers count as new: the first start on this machine. */
function startOfAnswers(persist: boolean): string {
  const now = new Date().toISOString()
  const config = updateConfig((before: EngineConfig & { openrouter?: unknown }) => {
    // Earlier versions kept a key here.
    if (persist) delete before.openrouter
    return { ...before, answersSince: typeof before.answersSince === 'string' ? before.answersSince : now }
  })
  return config.answersSince ?? now
}

/** Turns what the work tracker tells into log lines and events for the pages. */
function connectEvents({ tracker, send, listed, hasPages, usage }: Host, texts: AiTexts): void {
  tracker.on('log', (text) => console.log(`[quillmap] ${text}`))
  tracker.on('new-session', ({ repoName, branch, agent }) =>
    console.log(`[quillmap] new work: ${repoName} ${branch}${agent ? ` (${agent})` : ''}`),
  )
  tracker.on('new-session', ({ id }) => texts.onNewWork(id))
  tracker.on('sessions', oncePerTurn(logErrors(() => hasPages() && tracker.isSorted && send('sessions', listed()))))
  // The tracker would take a failure here for one of the analysis, and run it again.
  tracker.on('analysis', logErrors(texts.onAnalysis))
  tracker.on('analysis', (event) => send('analysis', event))
  tracker.on('progress', (event) => send('progress', event))
  tracker.on('atlas', (event) => send('atlas', event))
  tracker.on('analysis-error', (event) => {
    send('analysis-error', event)
    usage.capture('analysis failed')
  })
}
