import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { SessionsReply, WorkItem } from '../../common/records/work.ts'
import type { BenchInput } from './input.ts'
import { type EngineProcess, startEngine } from './own-process.ts'
import type { Row } from './row.ts'

interface Resting extends EngineProcess {
  /** A change that a page shows. */
  shown: WorkItem
}

let known: Promise<Resting> | undefined

const resting = (input: BenchInput) => (known ??= start(input))

const IDLE_MS = 10_000
/** What people wait between two saves, or longer. */
const PAUSE_MS = 3000

/** An engine that has read what it wants to read of 40 changes. */
async function start({ folder, busy }: BenchInput): Promise<Resting> {
  const engine = startEngine(join(folder, 'resting'), [busy])
  for (;;) {
    await wait(500)
    const { sessions } = await engine.ask('/api/sessions').then(
      (reply) => reply.json() as Promise<SessionsReply>,
      () => ({ sessions: [] }),
    )
    const [shown] = sessions.filter(({ older }) => !older)
    if (!shown || sessions.some(({ older, version }) => !older && version === 0)) continue
    await engine.ask(`/api/analysis?s=${shown.id}`)
    await wait(IDLE_MS)
    return { ...engine, shown }
  }
}

export const idleMinute: Row = {
  name: 'the processor time of a minute in which nothing happens, with 40 changes',
  async measure(input) {
    const { processorMs } = await resting(input)
    const before = processorMs()
    await wait(IDLE_MS)
    return ((processorMs() - before) * 60_000) / IDLE_MS
  },
  against: 'a hundredth of a processor',
  unavoidable: async () => 600,
}

export const editShown: Row = {
  name: 'from an edit to the page hearing of its analysis',
  async measure(input) {
    const { ask, shown } = await resting(input)
    const { body } = await ask('/api/events')
    await wait(PAUSE_MS)
    const start = performance.now()
    appendFileSync(join(shown.path, 'edited.ts'), 'export const more = 1\n')
    let heard = ''
    for await (const part of body!.pipeThrough(new TextDecoderStream())) {
      heard += part
      if (/^event: analysis$/m.test(heard)) break
    }
    return performance.now() - start
  },
  against: 'one second',
  unavoidable: async () => 1000,
}
