import type { AiErrorState } from '../../common/records/ai.ts'
import { getJson, type RequestError } from './requests.ts'

/** The engine's answer about an AI text. A change that isn't analysed has none. Never rejects. */
export async function readAiText<T>(path: string): Promise<T | { state: 'none' } | AiErrorState> {
  try {
    return await getJson<T>(path)
  } catch (error) {
    const { status, message } = error as RequestError
    return status === 404 ? { state: 'none' } : { state: 'error', error: message }
  }
}
