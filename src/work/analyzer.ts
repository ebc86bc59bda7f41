import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Analysis, AnalysisProgress } from '../../common/records/analysis.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import { PKG_ROOT } from '../base/home.ts'
import type { AnalyzeJob, Job, WorkerJob, WorkerReply } from './worker-job.ts'

type OnProgress = (progress: AnalysisProgress) => void

interface Waiting {
  resolve(result: Analysis | Atlas): void
  reject(error: Error): void
  onProgress?: OnProgress
}

/** A worker thread with the jobs that wait for it: a crash fails these, and no job of the thread after it. */
interface Thread {
  worker: Worker
  waiting: Map<number, Waiting>
}

/** The engine's side of the worker thread, which starts with the first job and again after a crash. */
export class Analyzer {
  #thread: Thread | null = null
  #next = 0

  analyze(path: string, options: Pick<AnalyzeJob, 'base' | 'atlas'>, onProgress?: OnProgress): Promise<Analysis> {
    return this.#run({ kind: 'analyze', path, ...options }, onProgress) as Promise<Analysis>
  }

  scan(repo: string): Promise<Atlas> {
    return this.#run({ kind: 'scan', repo }) as Promise<Atlas>
  }

  /** Ends the thread; jobs that still wait for it fail. */
  stop(): void {
    void this.#thread?.worker.terminate()
    this.#thread = null
  }

  #run(job: Job, onProgress?: OnProgress): Promise<Analysis | Atlas> {
    this.#thread ??= this.#start()
    const { worker, waiting } = this.#thread
    const id = ++this.#next
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject, onProgress })
      // While a job waits the thread keeps the process alive, so that a command can end while the thread idles.
      worker.ref()
      worker.postMessage({ id, job } satisfies WorkerJob)
    })
  }

  #start(): Thread {
    const worker = new Worker(join(PKG_ROOT, 'dist/src/analysis-worker.js'))
    const thread: Thread = { worker, waiting: new Map() }
    worker.on('message', (reply: WorkerReply) => settle(thread, reply))
    worker.on('error', (error) => this.#fail(thread, error))
    worker.on('exit', () => this.#fail(thread, new Error('The analysis worker stopped.')))
    return thread
  }

  #fail(thread: Thread, error: Error): void {
    if (this.#thread === thread) this.#thread = null
    for (const job of thread.waiting.values()) job.reject(error)
    thread.waiting.clear()
  }
}

function settle({ worker, waiting }: Thread, reply: WorkerReply): void {
  const job = waiting.get(reply.id)
  if (!job) return
  if ('progress' in reply) {
    job.onProgress?.(reply.progress)
    return
  }
  waiting.delete(reply.id)
  if (waiting.size === 0) worker.unref()
  if ('error' in reply) job.reject(new Error(reply.error))
  else job.resolve(reply.result)
}
