import { engineUrl } from '../../../common/engine-api.ts'
import type { BrowserInfo } from '../../../common/records/browser.ts'
import { openChange } from './page-api.ts'
import { getJson } from './requests.ts'

/** The last known state of the agents' browser, as seen from the change that was open then. */
export const browserState = { info: undefined as BrowserInfo | undefined }

let asked = 0
let taken = 0

/** Updates `browserState`. Keeps the old state on failure, and ignores replies that arrive out of order. */
export async function fetchBrowserInfo(): Promise<void> {
  const question = ++asked
  const info = await getJson(engineUrl('GET /api/browser', openChange())).catch(() => undefined)
  if (!info || question < taken) return
  taken = question
  browserState.info = info
}
