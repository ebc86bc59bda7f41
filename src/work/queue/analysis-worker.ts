import { parentPort } from 'node:worker_threads'
import type { Analysis } from '../../../common/records/analysis.ts'
import { type AnalyzeOptions, analyze } from '../../analysis/analyze.ts'
import { scan } from '../../analysis/atlas/scan.ts'
import { messageOf } from '../../base/message-of.ts'
import { writeAnalysis } from '../change/written-analysis.ts'
import { collectGarbage } from './collect-garbage.ts'
import { keepAnalysis, keptAnalysis } from './kept-analyses.ts'
import { throttleProgress } from './throttle-progress.ts'
import type { AnalyzeJob, WorkerJob, WorkerReply } from './worker-job.ts'

// Entry point of the worker thread. The analysis runs git synchronously, which would block the engine's event loop.

/** Idle time before the garbage collection. */
const REST_MS = 1000
let rest: NodeJS.Timeout | undefined
/** By worktree, a function that stores its latest analysis. Undefined once it is stored. */
const keeping = new Map<string, (() => void) | undefined>()

const reply = (message: WorkerReply, handedOver: ArrayBuffer[] = []) => parentPort?.postMessage(message, handedOver)

parentPort?.on('message', ({ id, job }: WorkerJob) => {
  clearTimeout(rest)
  try {
    const onProgress = throttleProgress((progress) => reply({ id, progress }))
    if (job.kind === 'scan') return reply({ id, result: scan(job.repo) })
    const result = writeAnalysis(analyzed(job, onProgress))
    reply({ id, result }, [result.text.buffer])
  } catch (error) {
    reply({ id, error: messageOf(error) })
  } finally {
    rest = setTimeout(tidyUp, REST_MS)
  }
})

/** Uses a stored analysis only for the first one of a worktree. Later ones find most results in memory. */
function analyzed({ path, base, atlas }: AnalyzeJob, onProgress: AnalyzeOptions['onProgress']): Analysis {
  let keep: ((analysis: Analysis) => void) | undefined
  const known: AnalyzeOptions['known'] = (sign) => {
    const kept = keeping.has(path) ? undefined : keptAnalysis(path, sign())
    if (!kept) keep = (analysis) => keepAnalysis(path, sign(), analysis)
    return kept
  }
  const analysis = analyze(path, { base, atlas, onProgress, known })
  keeping.set(path, keep && (() => keep!(analysis)))
  return analysis
}

function tidyUp(): void {
  for (const [path, keep] of keeping) {
    keep?.()
    keeping.set(path, undefined)
  }
  collectGarbage()
}
