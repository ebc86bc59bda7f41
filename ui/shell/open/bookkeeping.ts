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

/** The signature that each change had when it was last open, by its id. */
let seenWork: Record<string, string> = {}

/** Reads what the person chose and saw on earlier visits. */
export function startBookkeeping(): void {
  seenWork = readJson(SEEN_WORK, {})
  projectState.project = readText(PROJECT)
}

/** Work went on after the change was put away. */
export function hasMovedOn(entry: ArchiveEntry, change: WorkItem): boolean {
  const differ = (then: string | null | undefined, now: string | undefined) => Boolean(then && now && then !== now)
  return differ(entry.key, change.workKey) || differ(entry.sig, workSignature(change))
}

/** Asks for the changes, and takes what the person marked in them. */
export async function fetchChanges(): Promise<WorkItem[]> {
  const reply = await pageApi.sessions()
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

/** Takes what the person marked on another page: each sends all that it knows, and would take the other's marks back. */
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

/** Says what else there is to do when other changes are listed, or something is new about them. */
export function onListChange(run: () => void): void {
  tellNews = run
}

/** Draws the list, and does what there is to do once for each change of it. */
export function listChanged(): void {
  redraw('list')
  redraw('badge')
  tellNews()
}

/**
 * Takes a list of changes, or asks for one, and brings the page in line with it. Where the open change has gone,
 * another one is opened and loaded.
 */
export async function applySessions(changes?: WorkItem[]): Promise<void> {
  const repo = currentRepo()
  // These have marks of their own.
  const areOthers = changes !== undefined && forgetReplaced(changes)
  const list = changes && !areOthers && !mayBeOthers(changes, repo) ? changes : await fetchChanges()
  if (changes) listFlags.looking = false
  // Until the engine has looked everywhere, the list may lack the open change. Then the whole one comes.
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
    tellUnsent(open ? changeTitle(open) : 'The change', unsentTexts(before))
  }
  if (!pageState.changes.some((change) => change.id === listFlags.listCursor)) listFlags.listCursor = null
  listChanged()
  refreshPickRows()
  const isOtherCodebase = before === 'atlas' && repo !== undefined && repo !== currentRepo()
  if (isOtherCodebase) pageState.atlas = null
  // Not at the start of the page, which loads the view itself.
  if (isOtherCodebase || (before !== null && before !== pageState.openId)) await loadCurrentView()
}

interface Left extends LastPlace {
  /** What the page opened in its place. */
  instead: string | null
}

/** The open change that left the list: an agent that puts its edits aside, or looks at another branch, comes back to them. */
let left: Left | undefined

/** Whether it is there again, and the person has opened nothing since. */
const isBack = ({ cur, instead }: Left): boolean =>
  pageState.openId === instead && pageState.selectedPath.length === 0 && pageState.changes.some(({ id }) => id === cur)

/** The last name that the engine gave for the change of each worktree, also where there is none at the moment. */
const names = new Map<string, string>()

/** Notes what the changes are called, and forgets what was known of those that gave their folders to others. */
function forgetReplaced(list: readonly WorkItem[]): boolean {
  const replaced = list.filter(({ id, change }) => change && (names.get(id) ?? change) !== change)
  for (const { id, change } of list) if (change) names.set(id, change)
  for (const { id } of replaced) {
    analysisCache.delete(id)
    changeReplaced(id)
  }
  return replaced.length > 0
}

/**
 * Whether other projects may be watched by now, which only the engine's full answer tells: a change is of an unknown one, or
 * the open project has lost its last.
 */
function mayBeOthers(changes: readonly WorkItem[], repo: string | undefined): boolean {
  const { repoList } = listFlags
  if (repoList.length > 0 && changes.some(({ repoPath }) => !repoList.includes(repoPath))) return true
  return repoList.length > 1 && currentChange() !== undefined && !changes.some(({ repoPath }) => repoPath === repo)
}

const firstVisible = () => visibleChanges()[0]?.id ?? 'atlas'

/** Opens what was open in this tab before the page was loaded again. */
function openAgain(): void {
  openPlace(lastPlace())
}

function openPlace({ cur, path = [], tab = 'flow' }: Partial<LastPlace>): void {
  left = undefined
  const isThere = cur === 'atlas' || pageState.changes.some((change) => change.id === cur)
  makeCurrent(isThere ? cur! : firstVisible())
  if (!isThere) return
  setSelectionPath(path)
  pageState.tab = tab
}

/**
 * Makes a change the open one, or the Codebase page with "atlas", with nothing of it selected or unfolded yet. Draws and
 * loads nothing.
 */
export function makeCurrent(id: string): void {
  pageState.openId = id
  markWorkSeen(id)
  // Until its own analysis is loaded.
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

/** Notes that the person has a change's present work before them. */
function markWorkSeen(id: string | null): void {
  const change = pageState.changes.find((each) => each.id === id)
  const signature = change && workSignature(change)
  if (!change || !signature || seenWork[change.id] === signature) return
  seenWork[change.id] = signature
  writeJson(SEEN_WORK, seenWork)
}

/** The change went on since it was last open. */
export function hasUnseenWork(change: WorkItem): boolean {
  const signature = workSignature(change)
  const seen = seenWork[change.id]
  return change.id !== pageState.openId && Boolean(seen && signature && seen !== signature)
}

/** Puts changes away until the person or new work brings them back. */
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

/** Opens the first change that the page lists; the Codebase page when there is none. */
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
