import type { AiErrorState } from '../../../common/records/ai.ts'
import { getJson, type RequestError } from './requests.ts'

/**
 * The engine's answer about an AI text. A change that isn't analysed has none: `missing` is the state that this counts
 * as, or "error". Never rejects.
 */
export async function readAiText<T, Missing extends string = 'none'>(
  path: string,
  missing = 'none' as Missing,
): Promise<T | { state: Missing } | AiErrorState> {
  try {
    return await getJson<T>(path)
  } catch (error) {
    const { status, message } = error as RequestError
    return status === 404 && missing !== 'error' ? { state: missing } : { state: 'error', error: message }
  }
}
