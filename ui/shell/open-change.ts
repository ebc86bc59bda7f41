import type { WorkItem } from '../../common/records/work.ts'
import { currentChange } from '../core/changes.ts'
import { pageApi } from '../core/page-api.ts'
import { renderAll } from '../core/redraw.ts'
import { analysisCache, pageState } from '../core/state.ts'

/** The latest request for an analysis; the answers to earlier ones are dropped. */
let asked: { change: string; version: number } | undefined

/** Why the open change's analysis could not be fetched. */
export let fetchError = ''

/** Loads what the engine has at first. */
export async function loadChanges(): Promise<void> {
  showChanges(await pageApi.sessions())
}

/** A restarted engine counts its versions from the start, so an equal one may be another analysis. */
export function forgetVersions(): void {
  asked = undefined
}

/** Takes a new list of changes. The open one stays open while it is listed. */
export function showChanges(changes: WorkItem[]): void {
  pageState.sessions = changes
  for (const id of analysisCache.keys()) {
    if (!changes.some((change) => change.id === id)) analysisCache.delete(id)
  }
  if (!currentChange()) pageState.cur = changes[0]?.id ?? null
  loadAnalysis()
  renderAll()
}

export function openChange(id: string): void {
  pageState.cur = id
  loadAnalysis()
  renderAll()
}

/** Takes the news that a change has another analysis. */
export function noteAnalysis(id: string, version: number): void {
  const change = pageState.sessions.find((each) => each.id === id)
  if (!change) return
  change.version = version
  loadAnalysis()
}

async function loadAnalysis(): Promise<void> {
  const change = currentChange()
  if (!change || (asked?.change === change.id && asked.version === change.version)) return
  const request = { change: change.id, version: change.version }
  asked = request
  fetchError = ''
  try {
    const analysis = await pageApi.analysis(change.id)
    if (asked !== request) return
    analysisCache.set(change.id, analysis)
  } catch (error) {
    // Before the first analysis the request only tells the engine which change is looked at.
    if (asked !== request || request.version === 0) return
    fetchError = (error as Error).message
  }
  renderAll()
}
