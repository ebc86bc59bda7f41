import { DEFAULT_FILE_MODEL, DEFAULT_MODEL } from '../../../common/model-names.ts'
import { isLoopback } from '../../../common/model-servers.ts'
import type { AiOffState } from '../../../common/records/ai.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { readConfig } from '../../base/state/settings.ts'

/** Selects the service and the models. Read it once, at the start of a job. */
export interface ModelSettings {
  /** The user's own OpenRouter key. Empty for the hosted service and for local models. */
  apiKey: string
  /** Returns the user's access token for the hosted service, or null if they are signed out. `renew` gets a new one. */
  token?: (renew?: boolean) => Promise<string | null>
  /** For summaries, explanations and walkthroughs, and for risks without a `riskModel`. */
  model: string
  /** For texts about single files. */
  fileModel: string
  riskModel?: string
  /** Default: `OPENROUTER_API`. */
  baseUrl?: string
  /** The kind of model server, if the user runs their own. */
  local?: LocalModel['runner']
  /** Reported to the hosted service. This and the following members are set by callers, on a copy. */
  feature?: 'risks'
  /** Whether several models are being compared. Reported to the hosted service. */
  compare?: boolean
  /** Skips cached answers. */
  anew?: boolean
  /** Requests a second opinion on the same prompt, which is cached separately. */
  opinion?: 'second'
  /** Aborts the request if the user selects another model, or if the change is gone. */
  signal?: AbortSignal
  /** Whether the user is waiting for the answer. It then precedes other requests to a local server. */
  personWaits?: boolean
}

export interface HostedAI {
  baseUrl: string
  token: NonNullable<ModelSettings['token']>
  /** Returns the models that the account uses at the moment. */
  models(): Required<Pick<ModelSettings, 'model' | 'fileModel' | 'riskModel'>>
}

export const OPENROUTER_API = 'https://openrouter.ai/api/v1'

/** Error message of all requests while AI is off. */
export const AI_OFF = 'Quillo AI is off'

/** Error message of requests that are aborted because the user selected another model. */
export const OTHER_WRITER = 'Another model was chosen. Try again'

/** Not cached, so that turning AI off also stops the very next request. */
export const aiIsOff = (): boolean => readConfig().aiOff === true

export const aiOffState = (): AiOffState => ({ state: 'off', ...(aiIsOff() && { disabled: true }) })

/** Returns undefined if AI is off or no model is available. */
export function storySettings(): ModelSettings | undefined {
  if (aiIsOff()) return undefined
  const local = localChoice()
  if (!local) return devSettings() ?? hostedSettings()
  const { runner, baseUrl, model, fileModel } = local
  return { apiKey: '', model, fileModel: fileModel || model, baseUrl, local: runner }
}

/** Returns the user's own model server, or null if none is completely set up. */
export function localChoice(): LocalModel | null {
  const { ai } = readConfig()
  if (ai?.provider !== 'local' || !ai.runner || !ai.baseUrl || !ai.model) return null
  const { provider: _, ...choice } = ai
  return choice
}

/** Reads the user's own key and models from environment variables. */
export function devSettings(): ModelSettings | undefined {
  const { OPENROUTER_API_KEY: apiKey, OPENROUTER_BASE_URL: baseUrl } = process.env
  if (!apiKey) return undefined
  const model = process.env.OPENROUTER_MODEL || DEFAULT_MODEL
  return {
    apiKey,
    model,
    fileModel: process.env.OPENROUTER_FILE_MODEL || DEFAULT_FILE_MODEL,
    riskModel: process.env.OPENROUTER_RISK_MODEL || model,
    ...(baseUrl && { baseUrl }),
  }
}

/** Returns the variable with the user's own key, and the service that it is used for. */
export function ownKey(): SetupInfo['ownKey'] {
  const settings = devSettings()
  if (!settings) return null
  const { baseUrl = '' } = settings
  return { name: 'OPENROUTER_API_KEY', service: URL.canParse(baseUrl) ? new URL(baseUrl).host : 'OpenRouter' }
}

/** Returns a notice for users who may have set a key only for other tools. */
export function keyNotice(): string | undefined {
  const key = ownKey()
  if (!key || aiIsOff() || localChoice()) return undefined
  return `AI texts are on, for ${key.name} is set: diffs go to ${key.service}. Turn them off in the settings, under "AI summaries"`
}

let hosted: HostedAI | undefined

/** Sets the hosted service for the whole process. */
export function useHostedAI(service: HostedAI | undefined): void {
  hosted = service
}

export function hostedSettings(): ModelSettings | undefined {
  return hosted && { apiKey: '', token: hosted.token, ...hosted.models(), baseUrl: hosted.baseUrl }
}

/** Returns where a server runs: its host, or "this Mac", which stands for this machine on every system. */
export function whereOf(address: string): string {
  if (isLoopback(address)) return 'this Mac'
  return (URL.canParse(address) && new URL(address).host) || address
}
