import type { Address, BodyOf, EngineUrl } from '../../../common/engine-api.ts'
import { toast } from '../../kit/toast.ts'
import { postJson } from './requests.ts'

/** Functions that set marks again, in the order in which the user set them. */
let unsaved: (() => void)[] = []

/**
 * Saves marks of the user, such as viewed files. If the engine isn't running, the page keeps them, and calls `again` once
 * it has loaded the marks of the next engine. By default, that repeats the request.
 */
export async function saveMarks<A extends Address>(
  url: EngineUrl<A>,
  body: BodyOf<A>,
  again = () => void saveMarks(url, body),
): Promise<boolean> {
  const { ok, status, error } = await postJson(url, body)
  if (status === 0) unsaved.push(again)
  else if (!ok) toast(`Couldn't save that: ${error}`)
  return ok || status === 0
}

/** Must be called after a reconnect, when the page has loaded the engine's marks. */
export function saveAgain(): void {
  const ready = unsaved
  unsaved = []
  for (const again of ready) again()
}
