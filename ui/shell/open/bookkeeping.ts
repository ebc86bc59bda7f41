import type { MarksEvent } from '../../../common/records/engine-events.ts'
import type { ArchiveEntry, WorkItem } from '../../../common/records/work.ts'
import { refreshPickRows } from '../../aids/setup/setup-sheet.ts'
import { archiveEntry, workSignature } from '../../core/archive-entry.ts'
import { forgetArchiveList, storeArchiveList, takeArchiveList } from '../../core/archive-list.ts'
import { changeTitle, currentChange, currentRepo, visibleChanges } from '../../core/change/changes.ts'
import { pageId } from '../../core/engine/attention.ts'
import { addWork, pageApi } from '../../core/engine/page-api.ts'
import { changeReplaced, forgetOpenChange } from '../../core/state/per-change.ts'
import { redraw, renderAll } from '../../core/state/redraw.ts'
import {
  analysisCache,
  archivedChanges,
  exportedPage,
  listFlags,
  marks,
  pageState,
  projectState,
} from '../../core/state/state.ts'
import { readJson, readText, writeJson, writeText } from '../../core/state/storage.ts'
import { toast } from '../../kit/toast.ts'
import { setSelectionPath } from '../../review/model/selection.ts'
import { tellUnsent, unsentTexts } from '../../review/talk/unsent.ts'
import { type LastPlace, lastPlace } from './last-place.ts'
import { loadCurrentView } from './view.ts'

const SEEN_WORK = 'quillmap-seen-work'
const PROJECT = 'quillmap-project'

/** The mark of each change's work when it was last open, by change id. */
let seenWork: Record<string, string> = {}

/** Restores the project and the seen work from earlier visits. */
export function startBookkeeping(): void {
  seenWork = readJson(SEEN_WORK, {})
  projectState.project = readText(PROJECT)
  // Don't take the user away from what the page has opened instead, once they work with it.
  for (const type of ['pointerdown', 'wheel', 'keydown']) addEventListener(type, () => (left = undefined), true)
}

/** Whether the change has new work since it was archived. */
export function hasMovedOn(entry: ArchiveEntry, change: WorkItem): boolean {
  const differ = (then: string | null | undefined, now: string | undefined) => Boolean(then && now && then !== now)
  return differ(entry.key, change.workKey) || differ(entry.sig, workSignature(change))
}

/** Loads the changes and the user's marks. */
export async function fetchChanges(): Promise<WorkItem[]> {
  const reply = await pageApi.changes()
  takeArchiveList(reply.archived)
  marks.viewed = reply.viewed ?? {}
  marks.dismissed = reply.dismissed ?? {}
  marks.hooks = reply.hooks ?? marks.hooks
  marks.profileSuggested = Boolean(reply.profileSuggested)
  marks.trouble = reply.trouble
  listFlags.looking = reply.looking === true
  listFlags.repoList = reply.repos
  listFlags.pendingReviews = new Map(reply.pending.map((review) => [review.label, review]))
  return reply.sessions
}

/** Applies marks from another page, or those of both if two pages have changed them at the same time. */
export function takeMarks({ page, archived, viewed, dismissed }: MarksEvent): void {
  if (page === pageId) return
  if (archived) {
    forgetArchiveList()
    takeArchiveList(archived)
  }
  marks.viewed = { ...marks.viewed, ...viewed }
  marks.dismissed = { ...marks.dismissed, ...dismissed }
  listChanged()
  const { openId } = pageState
  if (openId !== null && (viewed?.[openId] || dismissed?.[openId])) renderAll()
}

let tellNews = () => {}

/** Sets the function to call when the list or a change in it is updated. */
export function onListChange(run: () => void): void {
  tellNews = run
}

/** Redraws the list and calls the function that `onListChange` has set. */
export function listChanged(): void {
  redraw('list')
  redraw('badge')
  tellNews()
}

/** Updates the page with this list of changes, or loads one. If the open change has gone, opens another one. */
export async function applyChanges(changes?: WorkItem[]): Promise<void> {
  const repo = currentRepo()
  // Replaced changes have other marks, which only the full reply contains.
  const areOthers = changes !== undefined && forgetReplaced(changes)
  const list = changes && !areOthers && !mayBeOthers(changes, repo) ? changes : await fetchChanges()
  if (changes) listFlags.looking = false
  // While the engine is searching for changes, the open one may be missing. The complete list follows.
  if (listFlags.looking) {
    redraw('list')
    return
  }
  const open = currentChange()
  pageState.changes = list
  if (forgetReplaced(list) || areOthers) {
    redraw('tree')
    redraw('pane')
  }
  keepProjectValid()
  bringBackMovedWork()
  const before = pageState.openId
  if (left && isBack(left)) openPlace(left)
  else if (before === 'atlas' || currentChange()) markWorkSeen(before)
  else if (before === null) openAgain()
  else {
    const { selectedPath, tab } = pageState
    makeCurrent(firstVisible())
    left = { cur: before, path: selectedPath, tab, instead: pageState.openId }
    const unsent = unsentTexts(before)
    const { removing } = listFlags
    const isRemoved = open !== undefined && (removing.has(open.id) || removing.has(open.repoPath))
    if (!isRemoved || unsent.length > 0) tellUnsent(open ? changeTitle(open) : 'The change', unsent)
  }
  if (!pageState.changes.some((change) => change.id === listFlags.listCursor)) listFlags.listCursor = null
  listChanged()
  refreshPickRows()
  const isOtherCodebase = before === 'atlas' && repo !== undefined && repo !== currentRepo()
  if (isOtherCodebase) pageState.atlas = null
  // When the page starts, the caller loads the view.
  if (isOtherCodebase || (before !== null && before !== pageState.openId)) await loadCurrentView()
}

interface Left extends LastPlace {
  /** The change that the page opened instead. */
  instead: string | null
}

/**
 * The open change that has left the list, until the user does anything. It may come back, for example if an agent stashes
 * its edits or visits another branch.
 */
let left: Left | undefined

/** Whether the change is listed again and nothing else was opened since. */
const isBack = ({ cur, instead }: Left): boolean =>
  pageState.openId === instead && pageState.changes.some(({ id }) => id === cur)

/** The last known change name of each worktree by change id, even if it has no change at the moment. */
const names = new Map<string, string>()

/**
 * Stores the change names, and clears the data of changes that another one in the same worktree has replaced. Returns
 * whether there were any.
 */
function forgetReplaced(list: readonly WorkItem[]): boolean {
  const replaced = list.flatMap(({ id, change: now }) => {
    const before = names.get(id)
    return now && before && before !== now ? [{ id, before, now }] : []
  })
  for (const { id, change } of list) if (change) names.set(id, change)
  for (const { id, ...change } of replaced) {
    analysisCache.delete(id)
    changeReplaced(id, change)
  }
  return replaced.length > 0
}

/**
 * Whether the watched projects may have changed: a change belongs to an unknown project, or the open project has no
 * changes left. Only the engine's full reply lists the projects.
 */
function mayBeOthers(changes: readonly WorkItem[], repo: string | undefined): boolean {
  const { repoList } = listFlags
  if (repoList.length > 0 && changes.some(({ repoPath }) => !repoList.includes(repoPath))) return true
  return repoList.length > 1 && currentChange() !== undefined && !changes.some(({ repoPath }) => repoPath === repo)
}

const firstVisible = () => visibleChanges()[0]?.id ?? 'atlas'

/** Opens what was open in this tab before the page was reloaded. */
function openAgain(): void {
  openPlace(lastPlace())
}

function openPlace({ cur, path = [], tab = 'flow' }: Partial<LastPlace>): void {
  const isThere = cur === 'atlas' || pageState.changes.some((change) => change.id === cur)
  makeCurrent(isThere ? cur! : firstVisible())
  if (!isThere) return
  setSelectionPath(path)
  pageState.tab = tab
}

/** Sets the open change, or "atlas" for the Codebase page, and clears the selection. Draws and loads nothing. */
export function makeCurrent(id: string): void {
  left = undefined
  pageState.openId = id
  markWorkSeen(id)
  // Set when the change's own analysis has loaded.
  pageState.analysisOf = null
  setSelectionPath([])
  forgetOpenChange()
}

function keepProjectValid(): void {
  const { repoList } = listFlags
  if (repoList.length < 2 || repoList.includes(projectState.project)) return
  chooseProject(currentChange()?.repoPath ?? repoList[0]!)
}

export function chooseProject(repoPath: string): void {
  projectState.project = repoPath
  writeText(PROJECT, repoPath)
}

function bringBackMovedWork(): void {
  const moved = pageState.changes.filter((change) => {
    const entry = archivedChanges.get(change.id)
    return entry && hasMovedOn(entry, change)
  })
  if (moved.length === 0) return
  for (const { id } of moved) archivedChanges.delete(id)
  void storeArchiveList()
  toast(`New work in ${moved.map(changeTitle).join(', ')}, unarchived`)
}

/** Differs after every edit and commit, even if these keep all counts. Undefined before the first analysis. */
function workMark(change: WorkItem): string | undefined {
  const signature = workSignature(change)
  return signature && `${signature}|${change.workKey}`
}

/** Stores that the user has seen the current work of a change. */
function markWorkSeen(id: string | null): void {
  const change = pageState.changes.find((each) => each.id === id)
  const mark = change && workMark(change)
  if (!change || !mark || seenWork[change.id] === mark) return
  seenWork[change.id] = mark
  writeJson(SEEN_WORK, seenWork)
}

/** Whether the change has new work since it was last open. */
export function hasUnseenWork(change: WorkItem): boolean {
  const mark = workMark(change)
  const seen = seenWork[change.id]
  // Earlier versions stored only the signature.
  return change.id !== pageState.openId && Boolean(seen && mark && seen !== mark && seen !== workSignature(change))
}

/** Archives changes until the user restores them or they have new work. */
export function archiveChanges(ids: readonly string[]): void {
  for (const change of pageState.changes) {
    if (ids.includes(change.id)) archivedChanges.set(change.id, archiveEntry(change))
  }
  void storeArchiveList()
  if (pageState.openId !== null && ids.includes(pageState.openId)) openFirstVisible()
  else listChanged()
  const undo = { label: 'Undo', run: () => restoreChanges(ids) }
  toast(ids.length > 1 ? `Archived ${ids.length} changes` : 'Archived', undo)
}

/** Opens the first listed change, or the Codebase page if there is none. */
export function openFirstVisible(): void {
  makeCurrent(firstVisible())
  listChanged()
  void loadCurrentView()
}

export function restoreChanges(ids: readonly string[]): void {
  for (const id of ids) archivedChanges.delete(id)
  void storeArchiveList()
  listChanged()
  if (!exportedPage) void addWork(ids, true)
}
