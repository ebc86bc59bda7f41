import type { AiErrorState } from '../../../common/records/ai.ts'
import { getJson, type RequestError } from './requests.ts'

/** Fetches an AI text; never rejects. For a change without an analysis (404), returns the state `missing`. */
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
