import { onTestFinished } from 'vitest'
import { WorkTracker } from '../../src/work/work-tracker.ts'

/** Tracks the work that these repositories have now. It looks again only when it is told to, and ends with the test. */
export async function trackWork(...repos: string[]): Promise<WorkTracker> {
  const tracker = new WorkTracker({ persist: false, repos })
  onTestFinished(() => tracker.stop())
  await tracker.tick()
  return tracker
}
