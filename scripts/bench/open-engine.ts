import { setTimeout as wait } from 'node:timers/promises'
import type { SessionsReply, WorkItem } from '../../common/records/work.ts'
import { type EngineProcess, startEngine } from './own-process.ts'

export interface OpenEngine extends EngineProcess {
  /** The change that a page shows. */
  shown: WorkItem
}

/** An engine that has read what it wants to read of these repositories, and a page that shows one change. */
export async function openEngine(
  state: string,
  repos: readonly string[],
  isShown: (item: WorkItem) => boolean = () => true,
): Promise<OpenEngine> {
  const engine = startEngine(state, repos)
  for (;;) {
    await wait(500)
    const { sessions } = await engine.ask('/api/sessions').then(
      (reply) => reply.json() as Promise<SessionsReply>,
      () => ({ sessions: [] }),
    )
    const read = sessions.filter(({ older }) => !older)
    const shown = read.find(isShown)
    if (!shown || read.some(({ version }) => version === 0)) continue
    await engine.ask(`/api/analysis?s=${shown.id}`)
    return { ...engine, shown }
  }
}

/** Does something to the change that is shown, and waits until the page hears of its next analysis. */
export async function untilAnalysed({ ask }: EngineProcess, edit: () => void): Promise<void> {
  const { body } = await ask('/api/events')
  edit()
  let heard = ''
  for await (const part of body!.pipeThrough(new TextDecoderStream())) {
    heard += part
    if (/^event: analysis$/m.test(heard)) break
  }
}
