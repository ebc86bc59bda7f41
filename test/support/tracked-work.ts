import { onTestFinished } from 'vitest'
import { Workspace } from '../../src/work/workspace.ts'

/** Tracks the work that these repositories have now. It looks again only when it is told to, and ends with the test. */
export async function trackWork(...repos: string[]): Promise<Workspace> {
  const ws = new Workspace({ persist: false, repos })
  onTestFinished(() => ws.stop())
  await ws.tick()
  return ws
}
