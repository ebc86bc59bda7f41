import type { Analysis } from '../../../common/records/analysis.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { loadImpacts } from '../../aids/impacts/impact-view.ts'
import { loadRisks } from '../../aids/risks/risk-loader.ts'
import { setupOpen } from '../../aids/setup/setup-sheet.ts'
import { announce } from '../../aids/story/announce.ts'
import { loadStory, showLanded } from '../../aids/story/store.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { changeOpen, currentChange, currentRepo } from '../../core/change/changes.ts'
import { commentsNow, takeEdit } from '../../core/change/lines-now.ts'
import { oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { pageApi, usageEvent } from '../../core/engine/page-api.ts'
import { RequestError } from '../../core/engine/requests.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import { agentStates, analysisCache, codebaseState, commentsCache, pageState } from '../../core/state/state.ts'
import { byId } from '../../kit/markup/elements.ts'
import { fileName, plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { applyWide } from '../../review/map/wide.ts'
import { nodeById, setSelectionPath } from '../../review/model/selection.ts'
import { forgetFileLines } from '../../review/model/worktree-files.ts'
import { tellUnsent } from '../../review/talk/unsent.ts'
import { showLoadingOverlay } from './overlay.ts'

const MOST_LOADED = 8

/** The change that was last reported in a usage event. */
let lastOpened: string | undefined

/** The version that failed to load, by change id. Only the user or a newer version triggers another attempt. */
const failedVersions = new Map<string, number | undefined>()

/** Changes without an analysis that were reported to the engine as open. */
const reportedOpen = new Set<string>()

/** Counts engine restarts. A new engine counts versions from the start, so earlier responses are ignored. */
let engine = 0

/** Clears the caches. The page keeps its content until newer data arrives. */
export function forgetLoaded(): void {
  engine++
  reportedOpen.clear()
  analysisCache.clear()
  commentsCache.clear()
  failedVersions.clear()
  // The next event of each run shows whether it continues.
  agentStates.clear()
}

/** Loads and shows what is open. `reason` is "start", or why an event triggered this; undefined if the user did. */
export async function loadCurrentView(reason?: string): Promise<void> {
  const { openId } = pageState
  byId('atlasView').hidden = openId !== 'atlas'
  byId('reviewView').hidden = openId === 'atlas' || openId === null
  applyWide()
  if (openId === null) return
  if (openId === 'atlas') return loadOverview()
  reportOpened(openId)
  // The worktree was created again, so the cached analysis belongs to an earlier change.
  if (currentChange()?.version === 0) analysisCache.delete(openId)
  const cached = analysisCache.get(openId)
  if (cached && !(changeOpen() && cached === pageState.analysis)) {
    applyAnalysis(cached, commentsCache.get(openId) ?? [])
    void loadRisks(openId)
  } else if (!changeOpen()) showNothing()
  showLoadingOverlay(changeOpen() ? null : openId)
  await loadChange(openId, reason)
}

/** Clears the last change, which would stay visible under the new title. Comments would go to the wrong agent. */
function showNothing(): void {
  if (!pageState.analysis) return
  pageState.analysis = null
  pageState.comments = []
  renderAll()
}

async function loadOverview(): Promise<void> {
  showLoadingOverlay(null)
  // Don't wait for the scan: the user may go back before it has finished.
  redraw('place')
  const repo = currentRepo()
  codebaseState.loading = true
  if (!pageState.atlas) redraw('codebase')
  const [atlas, error] = await pageApi.atlas().then(
    (found) => [found, ''] as const,
    (reason: Error) => [null, reason.message] as const,
  )
  // A scan takes a while, and the user may have selected another project in the meantime.
  if (repo !== currentRepo()) return
  Object.assign(codebaseState, { loading: false, error })
  pageState.atlas = atlas
  if (pageState.openId !== 'atlas') return
  redraw('codebase')
  redraw('list')
}

function reportOpened(id: string): void {
  if (id === lastOpened) return
  lastOpened = id
  usageEvent('change opened', { kind: currentChange()?.review ? 'review' : 'worktree' })
}

/** How long a change waits for its risks before it is shown without them. */
const RISKS_MS = 200

const loadChange = oneAtATime(async (id, reason?: string) => {
  if (id !== pageState.openId) return
  const cached = analysisCache.get(id)
  const version = currentChange()?.version
  if (cached && cached.version === version) {
    // Loading a change also reports it to the engine as open. Without loading, that needs a separate request.
    void pageApi.reportOpen(id)
    return refreshComments(id)
  }
  if (!cached && version === 0) {
    // There is no analysis yet. An event reports when it is ready.
    reportedOpen.add(id)
    return pageApi.reportOpen(id)
  }
  const before = cached && changeOpen() ? cached : undefined
  const asked = engine
  const risks = loadRisks(id)
  let analysis: Analysis
  try {
    analysis = await pageApi.analysis(id)
  } catch (error) {
    if (asked === engine) failedVersions.set(id, version)
    const status = error instanceof RequestError ? error.status : undefined
    // The change has ended, which isn't an error. The next list opens another one.
    if (id !== pageState.openId || status === 404) return
    // Without an engine, the change stays covered until the page has reconnected and loads it.
    if (status !== 0) showLoadingOverlay(null)
    toast(`Couldn't load that tab: ${(error as Error).message}`)
    return
  }
  // Risks are at the top of the panel. If they came later, they would push down what the user is reading.
  if (!before) await Promise.race([risks, new Promise((done) => setTimeout(done, RISKS_MS))])
  // Load comments last, or those that arrive while the rest is loading would be missing.
  const comments = await loadComments(id)
  if (asked !== engine || isOlder(analysis, analysisCache.get(id))) return
  failedVersions.delete(id)
  // If another change has started in the worktree, the cache was cleared, and this analysis isn't an update of the
  // previous one.
  const goesOn = before !== undefined && before === analysisCache.get(id)
  keepLoaded(id, analysis, comments)
  if (id !== pageState.openId) return
  showLoadingOverlay(null)
  applyAnalysis(analysis, comments)
  if (goesOn && reason && reason !== 'start' && !setupOpen()) tellLanded(before, analysis)
})

/** Caches the last few changes, so that they open immediately. */
function keepLoaded(id: string, analysis: Analysis, comments: Comment[]): void {
  analysisCache.delete(id)
  analysisCache.set(id, analysis)
  commentsCache.set(id, comments)
  for (const [oldest] of analysisCache) {
    if (analysisCache.size <= MOST_LOADED) return
    analysisCache.delete(oldest)
    commentsCache.delete(oldest)
  }
}

/** Returns the cached comments if loading fails, since the change can be read without new ones. */
async function loadComments(id: string): Promise<Comment[]> {
  try {
    return await pageApi.comments(id)
  } catch (error) {
    if (id === pageState.openId) toast(`Couldn't load the comments: ${(error as Error).message}`)
    return commentsCache.get(id) ?? []
  }
}

const isOlder = (answer: Analysis, known: Analysis | undefined) => (answer.version ?? 0) < (known?.version ?? 0)

/** Whether the open change still has to be loaded, or reported to the engine as waiting for its analysis. */
export function missesAnalysis(): boolean {
  const change = currentChange()
  if (!change || analysisCache.has(change.id) || loadChange.runs(change.id)) return false
  return change.version ? failedVersions.get(change.id) !== change.version : !reportedOpen.has(change.id)
}

/** Shows how many files a new analysis has added and removed. */
function tellLanded(before: Analysis, after: Analysis): void {
  const without = (some: Analysis, others: Analysis) =>
    some.files.filter((file) => !filesByPath(others).has(file.path)).length
  const added = without(after, before)
  const removed = without(before, after)
  const parts = [added && `${plural(added, 'file')} added`, removed && `${plural(removed, 'file')} removed`]
  const text = ['updated', ...parts.filter(Boolean)].join(' · ')
  showLanded(text)
  announce(`Map ${text}`)
}

export function applyAnalysis(analysis: Analysis, comments: Comment[]): void {
  const id = pageState.openId ?? ''
  if (changeOpen()) takeEdit(pageState.analysis!, analysis)
  else pageState.comments = []
  Object.assign(pageState, { analysis, analysisOf: id })
  forgetFileLines()
  pageState.comments = commentsNow(comments, analysis)
  commentsCache.set(id, pageState.comments)
  pageState.agentState = agentStates.get(id) ?? null
  repairPath()
  renderAll()
  void loadStory(id)
  void loadImpacts()
}

/**
 * Shortens the selected path if a node has gone. A comment that the user is writing keeps its target while something is
 * selected.
 */
function repairPath(): void {
  const { selectedPath, target } = pageState
  const gone = selectedPath.findIndex((id) => !nodeById(id))
  if (gone < 0) return
  const field = document.activeElement
  if (gone === 0 && field?.matches('#pane textarea:not(#atext)')) {
    const { value } = field as HTMLTextAreaElement
    tellUnsent(fileName(selectedPath[0]!), value.trim() ? [value] : [])
  }
  setSelectionPath(selectedPath.slice(0, gone))
  if (gone > 0) pageState.target = target
}

/** Updates a change's comments. Called often while an agent works, so it redraws only after a change. */
export const refreshComments = oneAtATime(async (id) => {
  const asked = engine
  // If this fails, keep the comments: after a lost connection, the page reloads everything.
  const comments = await pageApi.comments(id).catch(() => undefined)
  if (!comments || asked !== engine) return
  commentsCache.set(id, comments)
  if (id !== pageState.openId) return
  const now = changeOpen() ? commentsNow(comments, pageState.analysis!) : comments
  if (JSON.stringify(now) === JSON.stringify(pageState.comments)) return
  pageState.comments = now
  commentsCache.set(id, now)
  renderAll()
})
