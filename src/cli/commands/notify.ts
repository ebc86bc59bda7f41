import { engineUrl } from '../../../common/engine-api.ts'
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

/** Returns the working folder from the JSON that an agent appends to the command. */
export function folderIn(words: readonly string[]): string | undefined {
  for (const word of words.filter((each) => each.startsWith('{'))) {
    try {
      const { cwd } = JSON.parse(word) as { cwd?: unknown }
      if (typeof cwd === 'string' && cwd) return cwd
    } catch {
      // The JSON may be cut off. The current folder is used instead.
    }
  }
  return undefined
}
