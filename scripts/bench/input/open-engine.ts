import { setTimeout as wait } from 'node:timers/promises'
import type { ChangesReply, WorkItem } from '../../../common/records/work.ts'
import { type EngineProcess, startEngine } from './own-process.ts'

export interface OpenEngine extends EngineProcess {
  /** The open change. */
  shown: WorkItem
}

/** Starts an engine for these repositories and opens a change. Returns when all recent changes are analyzed. */
export async function openEngine(
  state: string,
  repos: readonly string[],
  isShown: (change: WorkItem) => boolean = ({ older }) => !older,
): Promise<OpenEngine> {
  const engine = startEngine(state, repos)
  for (;;) {
    await wait(500)
    const changes = await changesOf(engine)
    const shown = changes.find(isShown)
    if (!shown) continue
    // This opens the change, so it is analyzed even if there are newer ones.
    await engine.ask(`/api/analysis?s=${shown.id}`)
    const isRead = ({ id, older, version }: WorkItem) => version > 0 || (older && id !== shown.id)
    if (changes.every(isRead)) return { ...engine, shown }
  }
}

/** Returns [] until the engine answers. */
async function changesOf({ ask }: EngineProcess): Promise<readonly WorkItem[]> {
  const reply = await ask('/api/sessions').then(
    (response) => response.json() as Promise<Partial<ChangesReply>>,
    () => undefined,
  )
  return reply?.sessions ?? []
}

/** Waits until this many changes are listed and analyzed. Calls `onWait` repeatedly meanwhile. */
export async function analyzeAll(
  engine: EngineProcess,
  count: number,
  onWait: () => void = () => {},
): Promise<readonly WorkItem[]> {
  for (;;) {
    onWait()
    const changes = await changesOf(engine)
    // Only the newest changes are analyzed automatically. Add the older ones, as a user could.
    const ids = changes.filter(({ older }) => older).map(({ id }) => id)
    if (ids.length > 0) await engine.ask('/api/added-work', JSON.stringify({ ids, on: true }))
    if (changes.length >= count && changes.every(({ version }) => version > 0)) return changes
    await wait(50)
  }
}

/** Edits the open change, and waits until the page is notified of the new analysis. Returns the time of the edit. */
export async function untilAnalyzed({ ask }: EngineProcess, edit: () => void): Promise<number> {
  const { body } = await ask('/api/events')
  const start = performance.now()
  edit()
  let heard = ''
  for await (const part of body!.pipeThrough(new TextDecoderStream())) {
    heard += part
    if (/^event: analysis$/m.test(heard)) break
  }
  return start
}
