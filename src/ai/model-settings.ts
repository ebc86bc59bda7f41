import type { LocalServer } from '../../common/records/ai.ts'
import type { LocalModel } from '../../common/records/settings.ts'
import { readConfig } from '../base/settings.ts'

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
