import { join } from 'node:path'
import { getHeapStatistics } from 'node:v8'
import { Worker } from 'node:worker_threads'
import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import { PKG_ROOT } from '../../base/state/home.ts'
import type { WrittenAnalysis } from '../session/written-analysis.ts'
import type { AnalyzeJob, Job, WorkerJob, WorkerReply } from './worker-job.ts'

type OnProgress = (progress: AnalysisProgress) => void

interface Waiting {
  job: Job
  resolve(result: WrittenAnalysis | Atlas): void
  reject(error: Error): void
  onProgress?: OnProgress
}

/** A worker thread with the jobs that wait for it: a crash fails these, and no job of the thread after it. */
interface Thread {
  worker: Worker
  /** In the order in which the thread does them. */
  waiting: Map<number, Waiting>
  /** Ends the thread when its present job takes too long. */
  limit?: NodeJS.Timeout
}

/** A job was ended for the time or the memory it took, and would be again. */
export class TookTooMuch extends Error {}

/** A job was ended because others waited for it. */
export class MadeRoom extends Error {}

const LIMIT_MS = 10 * 60_000

/** The engine's side of the worker thread, which starts with the first job and again after a crash. */
export class Analyzer {
  readonly #program: string
  readonly #limitMs: number
  readonly #memoryMb: number
  #thread: Thread | null = null
  #next = 0

  constructor({
    program = join(PKG_ROOT, 'dist/src/analysis-worker.js'),
    limitMs = LIMIT_MS,
    memoryMb = getHeapStatistics().heap_size_limit / 2 ** 20,
  } = {}) {
    this.#program = program
    this.#limitMs = limitMs
    this.#memoryMb = memoryMb
  }

  analyze(
    path: string,
    options: Pick<AnalyzeJob, 'base' | 'atlas'>,
    onProgress?: OnProgress,
  ): Promise<WrittenAnalysis> {
    return this.#run({ kind: 'analyze', path, ...options }, onProgress) as Promise<WrittenAnalysis>
  }

  scan(repo: string): Promise<Atlas> {
    return this.#run({ kind: 'scan', repo }) as Promise<Atlas>
  }

  /** Whether other jobs wait behind the present one. */
  get isShared(): boolean {
    return (this.#thread?.waiting.size ?? 0) > 1
  }

  /** Ends the present job, so that others needn't wait any longer. */
  makeRoom(): void {
    if (this.#thread) this.#giveUp(this.#thread, new MadeRoom('It took too long while others waited.'))
  }

  /** Ends the thread; jobs that still wait for it fail. */
  stop(): void {
    void this.#thread?.worker.terminate()
    this.#thread = null
  }

  #run(job: Job, onProgress?: OnProgress): Promise<WrittenAnalysis | Atlas> {
    return new Promise((resolve, reject) => this.#post({ job, resolve, reject, onProgress }))
  }

  #post(waiting: Waiting): void {
    this.#thread ??= this.#start()
    const thread = this.#thread
    const id = ++this.#next
    thread.waiting.set(id, waiting)
    if (thread.waiting.size === 1) this.#limit(thread)
    // While a job waits the thread keeps the process alive, so that a command can end while the thread idles.
    thread.worker.ref()
    thread.worker.postMessage({ id, job: waiting.job } satisfies WorkerJob)
  }

  #start(): Thread {
    // With a limit of its own, a thread that needs more memory than there is ends alone, and not the engine with it.
    const maxOldGenerationSizeMb = this.#memoryMb
    const worker = new Worker(this.#program, { resourceLimits: { maxOldGenerationSizeMb } })
    const thread: Thread = { worker, waiting: new Map() }
    worker.on('message', (reply: WorkerReply) => this.#settle(thread, reply))
    worker.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'ERR_WORKER_OUT_OF_MEMORY')
        this.#giveUp(thread, new TookTooMuch('It needs more memory than there is.'))
      else this.#fail(thread, error)
    })
    worker.on('exit', () => this.#fail(thread, new Error('The analysis worker stopped.')))
    return thread
  }

  #settle(thread: Thread, reply: WorkerReply): void {
    const { worker, waiting } = thread
    const job = waiting.get(reply.id)
    if (!job) return
    if ('progress' in reply) {
      job.onProgress?.(reply.progress)
      return
    }
    waiting.delete(reply.id)
    this.#limit(thread)
    if (waiting.size === 0) worker.unref()
    if ('error' in reply) job.reject(new Error(reply.error))
    else job.resolve(reply.result)
  }

  #fail(thread: Thread, error: Error): void {
    this.#letGo(thread)
    for (const job of thread.waiting.values()) job.reject(error)
    thread.waiting.clear()
  }

  /** Gives the thread's present job its time, from now on. */
  #limit(thread: Thread): void {
    clearTimeout(thread.limit)
    const late = () => new TookTooMuch(`It took longer than ${this.#limitMs / 60_000} minutes, so it was stopped.`)
    if (thread.waiting.size > 0) thread.limit = setTimeout(() => this.#giveUp(thread, late()), this.#limitMs).unref()
  }

  /** Ends a thread for the sake of its present job; the jobs behind it go to a new one. */
  #giveUp(thread: Thread, why: Error): void {
    const [stuck, ...others] = thread.waiting.values()
    thread.waiting.clear()
    this.#letGo(thread)
    void thread.worker.terminate()
    stuck?.reject(why)
    for (const job of others) this.#post(job)
  }

  #letGo(thread: Thread): void {
    clearTimeout(thread.limit)
    if (this.#thread === thread) this.#thread = null
  }
}
