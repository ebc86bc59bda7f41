import { DEFAULT_FILE_MODEL, DEFAULT_MODEL } from '../../../common/model-names.ts'
import { isLoopback } from '../../../common/model-servers.ts'
import type { AiOffState } from '../../../common/records/ai.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import { readConfig } from '../../base/state/settings.ts'

/** Who writes: what every writer and the model client are handed, taken once at the start of a job. */
export interface ModelSettings {
  /** A developer's OpenRouter key; empty for the hosted service and for models on this machine. */
  apiKey: string
  /**
   * Only for the hosted service: gives the person's access token, renewed first when asked so; null when nobody is signed in.
   */
  token?: (renew?: boolean) => Promise<string | null>
  /** Writes summaries, explanations and walkthroughs, and risks where no other model is named for them. */
  model: string
  /** Writes the lines about single files. */
  fileModel: string
  riskModel?: string
  /** The address that requests go to; `OPENROUTER_API` when absent. */
  baseUrl?: string
  /** Set when a model server of the person's own writes. */
  local?: LocalModel['runner']
  /** For a copy that a caller makes: the job that the hosted service counts it as. */
  feature?: 'risks'
  /** For a copy that a caller makes: one of several models that are being compared. */
  compare?: boolean
  /** For a copy that a caller makes: an answer that was given to the same words before doesn't count. */
  anew?: boolean
  /** For a copy that a caller makes: somebody else is to judge the same words. */
  opinion?: 'second'
  /** Ends what is being asked: somebody else was chosen to write, or the change is no more. */
  signal?: AbortSignal
  /** For a copy that a caller makes: a person waits for the answer, so it goes before what is written in the background. */
  personWaits?: boolean
}

/** The hosted service, for the person who is signed in. */
export interface HostedAI {
  baseUrl: string
  token: NonNullable<ModelSettings['token']>
  /** As the account names them at that moment. */
  models(): Required<Pick<ModelSettings, 'model' | 'fileModel' | 'riskModel'>>
}

export const OPENROUTER_API = 'https://openrouter.ai/api/v1'

/** How every request to a model fails while AI is off. */
export const AI_OFF = 'Quillo AI is off'

/** How a request ends, and every further one fails, once the person chose somebody else to write. */
export const OTHER_WRITER = 'Another model was chosen. Try again'

/** Whether the person turned AI off. Read afresh each time, so that it stops the very next request. */
export const aiIsOff = (): boolean => readConfig().aiOff === true

/** What is answered while nobody can write. */
export const aiOffState = (): AiOffState => ({ state: 'off', ...(aiIsOff() && { disabled: true }) })

/** Who writes now; undefined when AI is off or nobody can. */
export function storySettings(): ModelSettings | undefined {
  if (aiIsOff()) return undefined
  const local = localChoice()
  if (!local) return devSettings() ?? hostedSettings()
  const { runner, baseUrl, model, fileModel } = local
  return { apiKey: '', model, fileModel: fileModel || model, baseUrl, local: runner }
}

/** The model on this machine that the person chose, when the choice is complete. */
export function localChoice(): LocalModel | null {
  const { ai } = readConfig()
  if (ai?.provider !== 'local' || !ai.runner || !ai.baseUrl || !ai.model) return null
  const { provider: _, ...choice } = ai
  return choice
}

/** A developer's own key and models, from the environment. */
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

/** The variable that holds a key of one's own, and the service that is asked with it; null without one. */
export function ownKey(): SetupInfo['ownKey'] {
  const settings = devSettings()
  if (!settings) return null
  const { baseUrl = '' } = settings
  return { name: 'OPENROUTER_API_KEY', service: URL.canParse(baseUrl) ? new URL(baseUrl).host : 'OpenRouter' }
}

/** A line for those who have a key set for other tools, and may not know that it is used; nothing while it isn't. */
export function keyNotice(): string | undefined {
  const key = ownKey()
  if (!key || aiIsOff() || localChoice()) return undefined
  return `AI texts are on, for ${key.name} is set: diffs go to ${key.service}. Turn them off in the settings, under "AI summaries"`
}

let hosted: HostedAI | undefined

/** Sets the hosted service for the whole process; undefined where nobody signs in. */
export function useHostedAI(service: HostedAI | undefined): void {
  hosted = service
}

export function hostedSettings(): ModelSettings | undefined {
  return hosted && { apiKey: '', token: hosted.token, ...hosted.models(), baseUrl: hosted.baseUrl }
}

/** Where an address leads, in words for the person. */
export function whereOf(address: string): string {
  if (isLoopback(address)) return 'this Mac'
  return (URL.canParse(address) && new URL(address).host) || address
}
