import { setTimeout as wait } from 'node:timers/promises'
import type { ChangesReply, WorkItem } from '../../../common/records/work.ts'
import { type EngineProcess, startEngine } from './own-process.ts'

export interface OpenEngine extends EngineProcess {
  /** The change that a page shows. */
  shown: WorkItem
}

/** An engine that has read what it wants to read of these repositories, and a page that shows one change. */
export async function openEngine(
  state: string,
  repos: readonly string[],
  isShown: (change: WorkItem) => boolean = ({ older }) => !older,
): Promise<OpenEngine> {
  const engine = startEngine(state, repos)
  for (;;) {
    await wait(500)
    const { sessions } = await engine.ask('/api/sessions').then(
      (reply) => reply.json() as Promise<ChangesReply>,
      () => ({ sessions: [] }),
    )
    const shown = sessions.find(isShown)
    if (!shown) continue
    // Being looked at, it is read although newer ones may be there.
    await engine.ask(`/api/analysis?s=${shown.id}`)
    const isRead = ({ id, older, version }: WorkItem) => version > 0 || (older && id !== shown.id)
    if (sessions.every(isRead)) return { ...engine, shown }
  }
}

/**
 * Does something to the change that is shown, and waits until the page hears of its next analysis. Gives the time at which
 * that began.
 */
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
