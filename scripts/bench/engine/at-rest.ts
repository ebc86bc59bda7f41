import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BenchInput } from '../input/input.ts'
import { type OpenEngine, openEngine, untilAnalyzed } from '../input/open-engine.ts'
import type { Row } from '../input/row.ts'

let known: Promise<OpenEngine> | undefined

const resting = (input: BenchInput) => (known ??= start(input))

const IDLE_MS = 10_000
/** Users rarely save again within this time. */
export const PAUSE_MS = 3000

/** Starts an engine with 40 changes, and waits until it has nothing left to do. */
async function start({ folder, busy }: BenchInput): Promise<OpenEngine> {
  const engine = await openEngine(join(folder, 'resting'), [busy])
  await wait(IDLE_MS)
  return engine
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
  name: 'from an edit to the event for its analysis',
  async measure(input) {
    const engine = await resting(input)
    await wait(PAUSE_MS)
    const file = join(engine.shown.path, 'edited.ts')
    const start = await untilAnalyzed(engine, () => appendFileSync(file, 'export const more = 1\n'))
    return performance.now() - start
  },
  against: 'one second',
  unavoidable: async () => 1000,
}
