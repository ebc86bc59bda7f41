import { engineUrl } from '../../../common/engine-api.ts'
import { asText, objectIn } from '../../../common/json-values.ts'
import { postToEngine } from '../../base/state/engine-client.ts'
import type { Args } from '../arguments/args.ts'
import { engineFor } from '../arguments/engine.ts'

const WAIT_MS = 800

/** Reports an agent's working folder to the running engine. Agents wait for it, so it's quick and never fails. */
export async function notify(args: Args): Promise<void> {
  try {
    const data = { cwd: folderIn(args.rest) ?? process.cwd(), agent: args.flag('agent') ?? null }
    await postToEngine(await engineFor(args), engineUrl('POST /api/notify'), data, WAIT_MS)
  } catch {
    // No engine is running, or it is busy.
  }
}

/** Returns the working folder from the JSON that an agent appends to the command, which may be cut off. */
export function folderIn(words: readonly string[]): string | undefined {
  return words.map((word) => asText(objectIn(word).cwd)).find(Boolean)
}
