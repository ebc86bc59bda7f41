import type { AgentRunEvent } from '../../common/records/agent-events.ts'
import type { EngineEvents } from '../../common/records/engine-events.ts'
import type { ReviewEvent } from '../../common/records/reviews.ts'
import type { PendingEdits, WorkItem } from '../../common/records/work.ts'
import { loadImpacts } from '../aids/impacts/impact-view.ts'
import { loadRisks } from '../aids/risks/risk-loader.ts'
import { announce } from '../aids/story/announce.ts'
import { loadStory } from '../aids/story/store.ts'
import { forgetArchiveList } from '../core/archive-list.ts'
import { changeOpen, changeTitle, currentChange, visibleChanges } from '../core/change/changes.ts'
import { onConnection, onEngine } from '../core/engine/engine-events.ts'
import { saveAgain } from '../core/engine/save-marks.ts'
import { redraw, redrawPane } from '../core/state/redraw.ts'
import { agentStates, listFlags, pageState } from '../core/state/state.ts'
import { capitalize, plural } from '../kit/pieces/text.ts'
import { toast } from '../kit/toast.ts'
import { selectedNode } from '../review/model/selection.ts'
import { showConnection } from './notices/connection.ts'
import { applyChanges, fetchChanges, makeCurrent, takeMarks } from './open/bookkeeping.ts'
import { notificationsOn } from './open/old-and-new.ts'
import { openChange } from './open/open-change.ts'
import { noteProgress, requestRetry, showLoadingOverlay } from './open/overlay.ts'
import { forgetLoaded, loadCurrentView, missesAnalysis, refreshComments } from './open/view.ts'

export function startEngineNews(): void {
  onConnection((state) => {
    showConnection(state)
    // Both say what the engine will do next.
    redrawPane()
    redraw('browser')
    if (state === 'open') catchUp()
    if (state !== 'again') return
    forgetLoaded()
    listFlags.notesFrom = Date.now()
    listFlags.notesOn = false
    pageState.accountGate?.check()
    forgetArchiveList()
    // The new engine may watch other projects, which its events don't name.
    marksLoaded = applyChanges()
    sendKeptMarks()
  })
  onEngine('sessions', takeChanges)
  onEngine('marks', takeMarks)
  onEngine('account', () => pageState.accountGate?.check())
  onEngine('impacts', ({ session: changeId }) => isOpen(changeId) && loadImpacts())
  onEngine('story', ({ session: changeId }) => isOpen(changeId) && loadStory(changeId))
  onEngine('risks', ({ session: changeId }) => loadRisks(changeId))
  onEngine('comments', ({ session: changeId }) => isOpen(changeId) && refreshComments(changeId))
  onEngine('atlas', ({ repo, removed }) => {
    const isKnown = listFlags.repoList.includes(repo)
    // Also update the list now: the next event may arrive before the engine's reply, and open another change.
    if (removed) listFlags.repoList = listFlags.repoList.filter((each) => each !== repo)
    if (isKnown === Boolean(removed)) applyChanges().catch(console.warn)
    if (isOpen('atlas')) void loadCurrentView()
  })
  onEngine('analysis', takeAnalysis)
  onEngine('analysis-error', takeAnalysisError)
  onEngine('progress', takeProgress)
  onEngine('review', takeReview)
  onEngine('agent', takeAgentRun)
}

const isOpen = (id: string) => id === pageState.openId

/** Settles when the marks of the connected engine are loaded. */
let marksLoaded = Promise.resolve()

function sendKeptMarks(): void {
  marksLoaded.then(() => listFlags.looking || saveAgain(), console.warn)
}

/** Loads what the engine may have written between the page's first requests and its connection to the events. */
function catchUp(): void {
  const { openId } = pageState
  if (!openId || !changeOpen()) return
  void loadStory(openId)
  void loadRisks(openId)
  void refreshComments(openId)
}

async function takeChanges(changes: WorkItem[]): Promise<void> {
  const known = new Set(pageState.changes.map((change) => change.id))
  const { openId } = pageState
  const before = currentChange()
  await applyChanges(changes)
  sendKeptMarks()
  const after = currentChange()
  if (before && after && before.id === after.id && changeOpen()) {
    if (differ(before.pending, after.pending)) showPendingEdits(before.pending, after.pending)
    if (differ(agentPairs(before), agentPairs(after)) && document.activeElement?.id !== 'ctext') redraw('pane')
  }
  const fresh = changes.filter((change) => !known.has(change.id))
  tellNewWork(fresh)
  const [first] = visibleChanges()
  if (openId === 'atlas' && known.size === 0 && first) {
    makeCurrent(first.id)
    redraw('list')
    await loadCurrentView()
  } else if (pageState.openId === 'atlas') redraw('codebase')
  else if (missesAnalysis()) await loadCurrentView()
  else if (after && !changeOpen()) showLoadingOverlay(after.id)
}

const differ = (a: unknown, b: unknown) => JSON.stringify(a) !== JSON.stringify(b)

const agentPairs = ({ agents }: WorkItem) => agents.map(({ key, state, asks }) => [key, state, asks])

/** Called when files of the open change were edited, or when an analysis includes these edits. */
function showPendingEdits(before: PendingEdits | undefined, after: PendingEdits | undefined): void {
  if (after && after.state !== before?.state) {
    const count = after.files.length
    announce(after.state === 'running' ? `Analyzing ${plural(count, 'edit')}` : `${plural(count, 'file')} edited`)
  }
  redraw('strip')
  redraw('tree')
  redraw('map')
  const node = selectedNode()
  const isPending = (edits?: PendingEdits) => node?.type === 'file' && edits?.files.includes(node.file)
  if (isPending(before) !== isPending(after) && document.activeElement?.localName !== 'textarea') redraw('pane')
}

/** Announces new changes that aren't visible in the list, but not while the page is starting. */
function tellNewWork(changes: WorkItem[]): void {
  if (!notificationsOn()) return
  for (const change of changes) {
    if (document.querySelector(`#sessions [data-s="${CSS.escape(change.id)}"]`)) continue
    toast(`New ${capitalize(change.agent || 'agent')} work in ${changeTitle(change)}`)
  }
}

function takeAnalysis({ session: changeId, version, reason }: EngineEvents['analysis']): void {
  const change = pageState.changes.find((each) => each.id === changeId)
  if (change) change.version = version
  if (isOpen(changeId)) void loadCurrentView(reason)
}

function takeAnalysisError({ session: changeId, error }: EngineEvents['analysis-error']): void {
  // Without an analysis on screen, the overlay shows the error when the next list arrives.
  if (!isOpen(changeId) || !changeOpen()) return
  toast(`Couldn’t update the map: ${error}`, { label: 'Try again', run: () => void requestRetry(changeId) })
}

function takeProgress({ session: changeId, ...progress }: EngineEvents['progress']): void {
  const change = pageState.changes.find((each) => each.id === changeId)
  if (!change) return
  const isNewStep = change.progress?.step !== progress.step
  change.progress = progress
  noteProgress(changeId, progress)
  if (isNewStep) redraw('list')
}

async function takeReview(event: ReviewEvent): Promise<void> {
  const { pendingReviews, failedReviews } = listFlags
  const { label } = event
  if (event.state === 'progress') {
    pendingReviews.set(label, { label, stage: event.stage })
    redraw('list')
    return
  }
  pendingReviews.delete(label)
  if (event.state === 'failed') {
    if (event.error !== 'Cancelled') failedReviews.set(label, event.error || "Couldn't check it out")
    redraw('list')
    return
  }
  const changes = await fetchChanges()
  // Don't interrupt a user who is writing: offer a button instead.
  const isWriting = document.activeElement?.matches('textarea') === true
  // The user may have entered the number or URL of a pull request.
  const name = changes.find(({ id }) => id === event.session)?.review?.label ?? label
  toast(`${name} is ready`, isWriting ? { label: 'Open', run: () => openChange(event.session) } : undefined)
  // Only after loading the list: if the review were missing from it, the page would open another change.
  if (!isWriting) makeCurrent(event.session)
  await applyChanges(changes)
  if (!isWriting) await loadCurrentView()
}

function takeAgentRun(event: AgentRunEvent): void {
  agentStates.set(event.session, event)
  if (event.state === 'failed') {
    const why = event.error ? `: ${event.error.replace(/\.$/, '')}` : ''
    toast(`Couldn't wake the agent${why} · its messages are waiting again`)
  }
  if (!isOpen(event.session)) return
  pageState.agentState = event
  if (pageState.selectedPath.length === 0) redraw('pane')
  if (event.state === 'done') toast(event.note || 'The agent finished')
}
