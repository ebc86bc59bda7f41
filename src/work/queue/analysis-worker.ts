import { parentPort } from 'node:worker_threads'
import { analyze } from '../../analysis/analyze.ts'
import { scan } from '../../analysis/atlas/scan.ts'
import { messageOf } from '../../base/message-of.ts'
import { writeAnalysis } from '../session/written-analysis.ts'
import { giveBackMemory } from './give-back.ts'
import { thinProgress } from './thin-progress.ts'
import type { WorkerJob, WorkerReply } from './worker-job.ts'

// The program of the worker thread. Analyses start git again and again and wait for it each time, so they block this
// thread and leave the engine's own free to answer the page.

/** Without a job for so long, it has time to clean up. */
const REST_MS = 1000
let rest: NodeJS.Timeout | undefined

const reply = (message: WorkerReply, handedOver: ArrayBuffer[] = []) => parentPort?.postMessage(message, handedOver)

parentPort?.on('message', ({ id, job }: WorkerJob) => {
  clearTimeout(rest)
  try {
    const onProgress = thinProgress((progress) => reply({ id, progress }))
    if (job.kind === 'scan') return reply({ id, result: scan(job.repo) })
    const result = writeAnalysis(analyze(job.path, { base: job.base, atlas: job.atlas, onProgress }))
    reply({ id, result }, [result.text.buffer])
  } catch (error) {
    reply({ id, error: messageOf(error) })
  } finally {
    rest = setTimeout(giveBackMemory, REST_MS)
  }
})
