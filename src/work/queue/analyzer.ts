import { join } from 'node:path'
import { getHeapStatistics } from 'node:v8'
import { Worker } from 'node:worker_threads'
import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import { CACHE_BUDGET } from '../../base/lru-cache.ts'
import { PKG_ROOT } from '../../base/state/home.ts'
import type { WrittenAnalysis } from '../change/written-analysis.ts'
import type { AnalyzeJob, Job, OpenWorktrees, WorkerJob, WorkerOptions, WorkerReply } from './worker-job.ts'

type OnProgress = (progress: AnalysisProgress) => void

interface Waiting {
  job: Job
  resolve(result: WrittenAnalysis | Atlas): void
  reject(error: Error): void
  onProgress?: OnProgress
}

/** A worker thread with its own jobs, so that a crash only fails those and not the jobs of its successor. */
interface Thread {
  worker: Worker
  /** In the order of execution. */
  waiting: Map<number, Waiting>
  /** Paths of the worktrees that it has analyzed. */
  analyzed: Set<string>
  /** Timeout of the current job. */
  limit?: NodeJS.Timeout
}

/** A job exceeded its time or memory limit. Retrying it is pointless. */
export class LimitExceeded extends Error {}

/** A job was stopped in favor of others. It can be retried. */
export class Preempted extends Error {}

const LIMIT_MS = 10 * 60_000
/** The threads of all analyzers, with the size of their caches after the latest job. They share the memory for caches. */
const running = new Map<Worker, number>()

/** A thread gets the memory that the others don't use, but at least an equal share. */
function cacheLimitOf(worker: Worker): number {
  const others = [...running].reduce((sum, [other, cached]) => (other === worker ? sum : sum + cached), 0)
  return Math.max(CACHE_BUDGET / running.size, CACHE_BUDGET - others)
}

/** Runs jobs in a worker thread, which starts with the first job and again after a crash. */
export class Analyzer {
  readonly #program: string
  readonly #limitMs: number
  readonly #memoryMb: number
  readonly #workerData: WorkerOptions
  #thread: Thread | null = null
  #open: readonly string[] = []
  #next = 0

  constructor({
    program = join(PKG_ROOT, 'dist/src/analysis-worker.js'),
    limitMs = LIMIT_MS,
    memoryMb = getHeapStatistics().heap_size_limit / 2 ** 20,
    persist = true,
  } = {}) {
    this.#program = program
    this.#limitMs = limitMs
    this.#memoryMb = memoryMb
    this.#workerData = { persist }
  }

  analyze(
    path: string,
    options: Pick<AnalyzeJob, 'base' | 'status' | 'atlas'>,
    onProgress?: OnProgress,
  ): Promise<WrittenAnalysis> {
    const job: AnalyzeJob = { kind: 'analyze', path, ...options, reportsProgress: onProgress !== undefined }
    return this.#run(job, onProgress) as Promise<WrittenAnalysis>
  }

  scan(repo: string): Promise<Atlas> {
    return this.#run({ kind: 'scan', repo }) as Promise<Atlas>
  }

  /** Sets the worktrees whose cached values are kept for the next analysis. */
  keepFor(open: readonly string[]): void {
    this.#open = open
    this.#thread?.worker.postMessage({ open } satisfies OpenWorktrees)
  }

  /** Whether the thread may have cached values of this worktree. */
  hasAnalyzed(path: string): boolean {
    return this.#thread?.analyzed.has(path) ?? false
  }

  get isBusy(): boolean {
    return (this.#thread?.waiting.size ?? 0) > 0
  }

  /** Whether other jobs are waiting behind the current one. */
  get hasQueue(): boolean {
    return (this.#thread?.waiting.size ?? 0) > 1
  }

  /** Stops the current job in favor of the waiting ones. */
  preempt(): void {
    if (this.#thread) this.#giveUp(this.#thread, new Preempted('It took too long while others waited.'))
  }

  /** Stops the thread. Unfinished jobs fail. */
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
    // Keep the process alive while there are jobs, but let commands exit when the thread is idle.
    thread.worker.ref()
    const cacheLimit = cacheLimitOf(thread.worker)
    thread.worker.postMessage({ id, job: waiting.job, cacheLimit, open: this.#open } satisfies WorkerJob)
  }

  #start(): Thread {
    // With its own limit, the thread runs out of memory alone instead of crashing the engine.
    const maxOldGenerationSizeMb = this.#memoryMb
    const worker = new Worker(this.#program, {
      resourceLimits: { maxOldGenerationSizeMb },
      workerData: this.#workerData,
    })
    running.set(worker, 0)
    const thread: Thread = { worker, waiting: new Map(), analyzed: new Set() }
    worker.on('message', (reply: WorkerReply) => this.#settle(thread, reply))
    worker.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'ERR_WORKER_OUT_OF_MEMORY')
        this.#giveUp(thread, new LimitExceeded('It needs more memory than there is.'))
      else this.#fail(thread, error)
    })
    worker.on('exit', () => {
      running.delete(worker)
      this.#fail(thread, new Error('The analysis worker stopped.'))
    })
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
    running.set(worker, reply.cached)
    this.#limit(thread)
    if (waiting.size === 0) worker.unref()
    if ('error' in reply) job.reject(new Error(reply.error))
    else {
      if (job.job.kind === 'analyze') thread.analyzed.add(job.job.path)
      job.resolve(reply.result)
    }
  }

  #fail(thread: Thread, error: Error): void {
    this.#letGo(thread)
    for (const job of thread.waiting.values()) job.reject(error)
    thread.waiting.clear()
  }

  /** Restarts the timeout for the current job. */
  #limit(thread: Thread): void {
    clearTimeout(thread.limit)
    const late = () => new LimitExceeded(`It took longer than ${this.#limitMs / 60_000} minutes, so it was stopped.`)
    if (thread.waiting.size > 0) thread.limit = setTimeout(() => this.#giveUp(thread, late()), this.#limitMs).unref()
  }

  /** Terminates a thread because of its current job, and moves the other jobs to a new thread. */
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
