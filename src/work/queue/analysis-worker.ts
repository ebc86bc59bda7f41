import { parentPort } from 'node:worker_threads'
import { analyze } from '../../analysis/analyze.ts'
import { scan } from '../../analysis/atlas/scan.ts'
import { messageOf } from '../../base/message-of.ts'
import { thinProgress } from './thin-progress.ts'
import type { WorkerJob, WorkerReply } from './worker-job.ts'

// The program of the worker thread. Analyses start git again and again and wait for it each time, so they block this
// thread and leave the engine's own free to answer the page.

const reply = (message: WorkerReply) => parentPort?.postMessage(message)

parentPort?.on('message', ({ id, job }: WorkerJob) => {
  try {
    const onProgress = thinProgress((progress) => reply({ id, progress }))
    const result =
      job.kind === 'scan' ? scan(job.repo) : analyze(job.path, { base: job.base, atlas: job.atlas, onProgress })
    reply({ id, result })
  } catch (error) {
    reply({ id, error: messageOf(error) })
  }
})
