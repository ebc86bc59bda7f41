import type { Analysis } from '../../common/records/analysis.ts'
import type { SessionsReply, WorkItem } from '../../common/records/work.ts'
import { redraw } from '../core/redraw.ts'
import { getJson } from '../core/requests.ts'
import { openedChange, pageState } from '../core/state.ts'

/** The latest request for an analysis; the answers to earlier ones are dropped. */
let asked: { change: string; version: number } | undefined

/** Loads what an engine has when the connection to it begins. */
export async function loadChanges(): Promise<void> {
  const reply = await getJson<SessionsReply>('/api/sessions')
  pageState.repos = reply.repos
  // A restarted engine counts its versions from the start, so an equal one may be another analysis.
  asked = undefined
  showChanges(reply.sessions)
}

/** Takes a new list of changes. The open one stays open while it is listed. */
export function showChanges(changes: WorkItem[]): void {
  pageState.changes = changes
  for (const id of pageState.analyses.keys()) {
    if (!changes.some((change) => change.id === id)) pageState.analyses.delete(id)
  }
  if (!openedChange()) pageState.open = changes[0]?.id ?? ''
  loadAnalysis()
  redraw()
}

export function openChange(id: string): void {
  pageState.open = id
  loadAnalysis()
  redraw()
}

/** Takes the news that a change has another analysis. */
export function noteAnalysis(id: string, version: number): void {
  const change = pageState.changes?.find((each) => each.id === id)
  if (!change) return
  change.version = version
  loadAnalysis()
}

async function loadAnalysis(): Promise<void> {
  const change = openedChange()
  if (!change || (asked?.change === change.id && asked.version === change.version)) return
  const request = { change: change.id, version: change.version }
  asked = request
  pageState.fetchError = ''
  try {
    const analysis = await getJson<Analysis>(`/api/analysis?s=${encodeURIComponent(change.id)}`)
    if (asked !== request) return
    pageState.analyses.set(change.id, analysis)
  } catch (error) {
    // Before the first analysis the request only tells the engine which change is looked at.
    if (asked !== request || request.version === 0) return
    pageState.fetchError = (error as Error).message
  }
  redraw()
}
