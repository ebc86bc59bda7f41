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

/** The change that was last reported as opened. */
let lastOpened: string | undefined

/** The version that could not be loaded, by change: only the person or a newer one has it tried again. */
const failedVersions = new Map<string, number | undefined>()

/** Changes without an analysis that the engine knows to be looked at. */
const lookedAt = new Set<string>()

/** Another engine may answer from now on, and it counts its versions from the start. */
let engine = 0

/** What is on screen stays there until something newer has come. */
export function forgetLoaded(): void {
  engine++
  lookedAt.clear()
  analysisCache.clear()
  commentsCache.clear()
  failedVersions.clear()
  // Whether these runs go on, the next event of each tells.
  agentStates.clear()
}

/** Loads and shows what is open. `reason` says why, when it isn't the person: "start", or what an event tells. */
export async function loadCurrentView(reason?: string): Promise<void> {
  const { openId } = pageState
  byId('atlasView').hidden = openId !== 'atlas'
  byId('reviewView').hidden = openId === 'atlas' || openId === null
  applyWide()
  if (openId === null) return
  if (openId === 'atlas') return loadOverview()
  reportOpened(openId)
  // Its folder was made anew: what was there before is another change.
  if (currentChange()?.version === 0) analysisCache.delete(openId)
  const cached = analysisCache.get(openId)
  if (cached && !(changeOpen() && cached === pageState.analysis)) {
    applyAnalysis(cached, commentsCache.get(openId) ?? [])
    void loadRisks(openId)
  } else if (!changeOpen()) showNothing()
  showLoadingOverlay(changeOpen() ? null : openId)
  await loadChange(openId, reason)
}

/** Else the last change would stay there under the next one's name, and a comment on it would go to the wrong agent. */
function showNothing(): void {
  if (!pageState.analysis) return
  pageState.analysis = null
  pageState.comments = []
  renderAll()
}

async function loadOverview(): Promise<void> {
  showLoadingOverlay(null)
  const repo = currentRepo()
  codebaseState.loading = true
  if (!pageState.atlas) redraw('codebase')
  const [atlas, error] = await pageApi.atlas().then(
    (found) => [found, ''] as const,
    (reason: Error) => [null, reason.message] as const,
  )
  // A scan takes a while, and the person may have gone on to another project.
  if (repo !== currentRepo()) return
  Object.assign(codebaseState, { loading: false, error })
  pageState.atlas = atlas
  if (pageState.openId !== 'atlas') return
  redraw('codebase')
  redraw('list')
  redraw('place')
}

function reportOpened(id: string): void {
  if (id === lastOpened) return
  lastOpened = id
  usageEvent('change opened', { kind: currentChange()?.review ? 'review' : 'worktree' })
}

/** A change is shown without its risks when they take longer. */
const RISKS_MS = 200

/** Brings what is known of the open change up to date. */
const loadChange = oneAtATime(async (id, reason?: string) => {
  if (id !== pageState.openId) return
  const cached = analysisCache.get(id)
  const version = currentChange()?.version
  if (cached && cached.version === version) {
    // Loading a change tells the engine that it is on screen. This one needs no loading, so the engine is told apart.
    void pageApi.lookAt(id)
    return refreshComments(id)
  }
  if (!cached && version === 0) {
    // There is none yet. An event tells when it is there.
    lookedAt.add(id)
    return pageApi.lookAt(id)
  }
  const before = cached && changeOpen() ? cached : undefined
  const asked = engine
  const risks = loadRisks(id)
  let analysis: Analysis
  try {
    analysis = await pageApi.analysis(id)
  } catch (error) {
    if (asked === engine) failedVersions.set(id, version)
    // A change that has gone is a normal end; the next list opens another one.
    const isGone = error instanceof RequestError && error.status === 404
    if (id !== pageState.openId || isGone) return
    showLoadingOverlay(null)
    toast(`Couldn't load that tab: ${(error as Error).message}`)
    return
  }
  // Risks stand on top of the pane. If they came later, they would push down what somebody is reading.
  if (!before) await Promise.race([risks, new Promise((done) => setTimeout(done, RISKS_MS))])
  // Comments are loaded last, so that none is missing which comes while the rest is loaded.
  const comments = await loadComments(id)
  if (asked !== engine || isOlder(analysis, analysisCache.get(id))) return
  failedVersions.delete(id)
  // If the folder has another change by now, the last analysis was forgotten meanwhile, and this one doesn't go on from it.
  const goesOn = before !== undefined && before === analysisCache.get(id)
  keepLoaded(id, analysis, comments)
  if (id !== pageState.openId) return
  showLoadingOverlay(null)
  applyAnalysis(analysis, comments)
  if (goesOn && reason && reason !== 'start' && !setupOpen()) tellLanded(before, analysis)
})

/** Whoever goes back to one of the last changes sees it at once. */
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

/** The change can be read without them. */
async function loadComments(id: string): Promise<Comment[]> {
  try {
    return await pageApi.comments(id)
  } catch (error) {
    if (id === pageState.openId) toast(`Couldn't load the comments: ${(error as Error).message}`)
    return commentsCache.get(id) ?? []
  }
}

const isOlder = (answer: Analysis, known: Analysis | undefined) => (answer.version ?? 0) < (known?.version ?? 0)

/** The open change has an analysis, or waits for one, and nothing was done about that yet. */
export function missesAnalysis(): boolean {
  const change = currentChange()
  if (!change || analysisCache.has(change.id) || loadChange.runs(change.id)) return false
  return change.version ? failedVersions.get(change.id) !== change.version : !lookedAt.has(change.id)
}

/** Says which files came with a new analysis, and which went. */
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

/** Puts an analysis and its comments on screen. */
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

/** Ends the selected path where a node has gone. A comment being written keeps its place while something is selected. */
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

/** Has the page show a change's comments as they are now. During a run that is asked for each second. */
export const refreshComments = oneAtATime(async (id) => {
  const asked = engine
  // Without an answer they stay as they are: a lost connection is told, and has everything loaded again.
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
