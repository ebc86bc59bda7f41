import { getHeapStatistics } from 'node:v8'
import { parentPort, workerData } from 'node:worker_threads'
import type { Analysis, AnalysisProgress } from '../../../common/records/analysis.ts'
import { analyze } from '../../analysis/analyze.ts'
import { scan } from '../../analysis/atlas/scan.ts'
import { CACHE_BUDGET, LruCache } from '../../base/lru-cache.ts'
import { messageOf } from '../../base/message-of.ts'
import { writeAnalysis } from '../change/written-analysis.ts'
import { collectGarbage } from './collect-garbage.ts'
import { keepAnalysis, keptAnalysis } from './kept-analyses.ts'
import { throttleProgress } from './throttle-progress.ts'
import { collectEarlier, optimizeLater } from './v8-flags.ts'
import type { AnalyzeJob, OpenWorktrees, WorkerJob, WorkerOptions, WorkerReply } from './worker-job.ts'

// Entry point of the worker thread. The analysis runs git synchronously, which would block the engine's event loop.

/** Idle time before the latest analysis is stored. */
const REST_MS = 1000
/**
 * Idle time before the garbage collection. It also discards optimized code, which slows down the next analysis by half,
 * so wait until the user pauses.
 */
const COLLECT_MS = 20_000
/** In bytes. With more garbage than this, the collection starts together with the storing. */
const MOST_GARBAGE = 64 * 1024 * 1024
/** An older status may lack edits that the analysis should contain. */
const RECENT_MS = 500
let rest: NodeJS.Timeout | undefined
const { persist } = workerData as WorkerOptions
/** For the values of the latest jobs, in characters. The analysis itself needs several times as much memory. */
const CACHE_LIMIT = getHeapStatistics().heap_size_limit / 8
/** The size to which an idle thread shrinks its caches, in characters: half of its share. */
let idleLimit = CACHE_BUDGET / 2
/** Worktrees that this thread has analyzed. */
const known = new Set<string>()
/** Only the latest analysis waits to be stored, because it keeps everything that it has read in memory. */
let unstored: { path: string; store(): void } | undefined

optimizeLater()
collectEarlier()

/**
 * Copies the analysis instead of transferring its memory. The engine keeps it, and the system can't take back the memory
 * that this thread has freed around it.
 */
const reply = (message: WorkerReply) => parentPort?.postMessage(message)

parentPort?.on('message', (message: WorkerJob | OpenWorktrees) => {
  LruCache.keepFor(message.open)
  if ('job' in message) run(message)
})

function run({ id, job, cacheLimit }: WorkerJob): void {
  clearTimeout(rest)
  LruCache.limitAll(cacheLimit)
  idleLimit = cacheLimit / 2
  LruCache.startJob(CACHE_LIMIT, job.kind === 'analyze' ? job.path : undefined)
  try {
    const onProgress = (progress: AnalysisProgress) => reply({ id, progress })
    const result = job.kind === 'scan' ? scan(job.repo) : writeAnalysis(analyzed(job, onProgress))
    reply({ id, result, cached: LruCache.used })
  } catch (error) {
    LruCache.dropJob()
    reply({ id, error: messageOf(error), cached: LruCache.used })
  } finally {
    rest = setTimeout(tidyUp, REST_MS)
  }
}

/** Uses a stored analysis only for the first one of a worktree. Later ones find most results in memory. */
function analyzed(job: AnalyzeJob, onProgress: (progress: AnalysisProgress) => void): Analysis {
  const { path, base, status, atlas, reportsProgress } = job
  if (unstored?.path !== path) storeLatest()
  let isStored = false
  let signNow = () => ''
  const analysis = analyze(path, {
    base,
    status: status && Date.now() - status.readAt < RECENT_MS ? status : undefined,
    atlas,
    onProgress: reportsProgress ? throttleProgress(onProgress) : undefined,
    known(sign) {
      const kept = !persist || known.has(path) ? undefined : keptAnalysis(path, sign())
      isStored = kept !== undefined
      signNow = sign
      return kept
    },
  })
  known.add(path)
  unstored = !persist || isStored ? undefined : { path, store: () => keepAnalysis(path, signNow(), analysis) }
  return analysis
}

function storeLatest(): void {
  unstored?.store()
  unstored = undefined
}

let liveBytes = 0

function tidyUp(): void {
  storeLatest()
  if (getHeapStatistics().used_heap_size > liveBytes + MOST_GARBAGE) collect()
  rest = setTimeout(() => {
    LruCache.shrinkAll(idleLimit)
    collect()
    // V8 returns the memory that a collection has freed only with the next one.
    rest = setTimeout(collect, COLLECT_MS / 2)
  }, COLLECT_MS)
}

function collect(): void {
  collectGarbage()
  liveBytes = getHeapStatistics().used_heap_size
}
