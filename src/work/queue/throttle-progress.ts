import type { AnalysisProgress } from '../../../common/records/analysis.ts'

const EVERY_MS = 120

/** Throttles progress reports, but always passes on the first and the last one of each step. */
export function throttleProgress(
  send: (progress: AnalysisProgress) => void,
  now: () => number = Date.now,
): (progress: AnalysisProgress) => void {
  let last: { step: number; at: number } | undefined
  return (progress) => {
    const isLast = progress.done >= progress.total
    if (!isLast && last?.step === progress.step && now() - last.at < EVERY_MS) return
    last = { step: progress.step, at: now() }
    send(progress)
  }
}
