import type { BrowserInfo } from '../../../common/records/browser.ts'
import { sessionQuery } from './page-api.ts'
import { getJson } from './requests.ts'

/** The agents' browser as the engine last told of it, for the change that was open then. */
export const browserState = { info: undefined as BrowserInfo | undefined }

let asked = 0
let taken = 0

/** Asks anew. Without an answer all stays as it was; an older answer never replaces a newer one. */
export async function fetchBrowserInfo(): Promise<void> {
  const question = ++asked
  const info = await getJson<BrowserInfo>(`/api/browser${sessionQuery()}`).catch(() => undefined)
  if (!info || question < taken) return
  taken = question
  browserState.info = info
}
