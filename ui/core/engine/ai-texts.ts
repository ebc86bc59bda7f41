import type { Address, EngineUrl, ReplyOf } from '../../../common/engine-api.ts'
import type { AiErrorState } from '../../../common/records/ai.ts'
import { getJson, type RequestError } from './requests.ts'

/** Fetches an AI text; never rejects. For a change without an analysis (404), returns the state `missing`. */
export async function readAiText<A extends Address, Missing extends string = 'none'>(
  url: EngineUrl<A>,
  missing = 'none' as Missing,
): Promise<ReplyOf<A> | { state: Missing } | AiErrorState> {
  try {
    return await getJson(url)
  } catch (error) {
    const { status, message } = error as RequestError
    return status === 404 && missing !== 'error' ? { state: missing } : { state: 'error', error: message }
  }
}
