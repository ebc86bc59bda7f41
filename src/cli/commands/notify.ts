import { postToEngine } from '../../base/state/engine-client.ts'
import type { Args } from '../arguments/args.ts'
import { engineFor } from '../arguments/engine.ts'

const WAIT_MS = 800

/** Tells a running engine that work happened in a folder. An agent waits for this: it ends soon, and never fails. */
export async function notify(args: Args): Promise<void> {
  try {
    const data = { cwd: folderIn(args.rest) ?? process.cwd(), agent: args.flag('agent') ?? null }
    await postToEngine(engineFor(args), '/api/notify', data, WAIT_MS)
  } catch {
    // No engine runs, or it is busy.
  }
}

/** The folder that an agent names in the JSON it adds to its command. */
export function folderIn(words: readonly string[]): string | undefined {
  for (const word of words.filter((each) => each.startsWith('{'))) {
    try {
      const { cwd } = JSON.parse(word) as { cwd?: unknown }
      if (typeof cwd === 'string' && cwd) return cwd
    } catch {
      // Cut off, perhaps; the current folder does as well.
    }
  }
  return undefined
}
