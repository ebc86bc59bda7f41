import type { LocalServer } from '../../../common/records/ai.ts'
import type { LocalModel } from '../../../common/records/settings.ts'
import { readConfig } from '../../base/settings.ts'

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
  /** The address that requests go to; OpenRouter's when absent. */
  baseUrl?: string
  /** Set when a model server of the person's own writes. */
  local?: LocalModel['runner']
  /** For a copy that a caller makes: the job that the hosted service counts it as. */
  feature?: 'risks'
  /** For a copy that a caller makes: one of several models that are being compared. */
  compare?: boolean
}

/** The hosted service's models; null when nobody has to sign in. */
export const hostedSettings = (): { model: string; fileModel: string } | null => null

/** The model on this machine that the person chose, when the choice is complete. */
export function localChoice(): LocalModel | null {
  const { ai } = readConfig()
  if (ai?.provider !== 'local' || !ai.runner || !ai.baseUrl || !ai.model) return null
  const { provider: _, ...choice } = ai
  return choice
}

/** Whether a text is the address of a web server. */
export function validBaseUrl(text: string): boolean {
  return URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol)
}

/** The model servers that answer on this machine, and at the address given. */
export const findLocalServers = async (_custom?: string): Promise<LocalServer[]> => []

/** Whether a model answers, and after how many milliseconds; else why not, in a sentence for the person. */
export async function testLocal({
  model,
}: LocalModel): Promise<{ ok: true; ms: number } | { ok: false; error: string }> {
  return { ok: false, error: `Quillo can't write with ${model} yet.` }
}
