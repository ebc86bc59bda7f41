import { onTestFinished } from 'vitest'
import { WorkTracker } from '../../src/work/work-tracker.ts'

/** Starts a tracker and waits for its first check. It only checks again on request, and stops when the test ends. */
export async function trackWork(...repos: string[]): Promise<WorkTracker> {
  const tracker = new WorkTracker({ persist: false, repos })
  onTestFinished(() => tracker.stop())
  await tracker.tick()
  return tracker
}
