import type { ChangeKind } from '../../../common/file-statuses.ts'
import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { redraw } from '../../core/state/redraw.ts'
import { type Chapter, changedOnly, reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { readJson, writeJson } from '../../core/state/storage.ts'
import { tourState, walkPlanCache } from '../../core/walk-model.ts'
import { toggle } from '../../kit/toggle.ts'
import { nodeById } from '../model/selection.ts'
import { mapFilters } from '../model/state.ts'
import { changeKind } from './layout/graph.ts'

export const CHANGE_KINDS: readonly ChangeKind[] = ['added', 'modified', 'deleted']

const FOLDS_KEY = 'quillmap-more-open'
const MOST_FOLDS = 200

export function readOpenFolds(): void {
  mapFilters.moreOpen = new Set(readJson<string[]>(FOLDS_KEY, []))
}

export function toggleFold(id: string): void {
  const fold = mapFilters.folds.get(id)
  if (!fold) return
  const { moreOpen } = mapFilters
  toggle(moreOpen, fold.key)
  writeJson(FOLDS_KEY, [...moreOpen].slice(-MOST_FOLDS))
  redraw('map')
}

export function setChangedOnly(on: boolean): void {
  changedOnly.on = on
  redraw('map')
}

/** Shows or hides the files of a kind of change, except for the last visible kind. Doesn't redraw the map. */
export function toggleKind(kind: ChangeKind): void {
  const { hiddenKinds } = mapFilters
  const present = new Set(pageState.analysis?.nodes.map(changeKind))
  const othersShown = CHANGE_KINDS.some((other) => other !== kind && present.has(other) && !hiddenKinds.has(other))
  if (!hiddenKinds.delete(kind) && othersShown) hiddenKinds.add(kind)
}

/** Returns the part of the walk plan that the map can be limited to. Null during any other walkthrough. */
export function openChapter(): (Chapter & { parts: readonly WalkPart[] }) | null {
  const { chapter } = reviewState
  const { tour } = tourState
  const parts = (chapter && walkPlanCache.get(chapter.at)?.plan?.parts) ?? []
  if (!chapter || chapter.at !== pageState.openId || !parts[chapter.part]) return null
  return tour && (tour.sub || tour.part !== chapter.part) ? null : { ...chapter, parts }
}

export function chapterKey({ at, part }: Chapter): string {
  return `${at}|part|${part}`
}

/** Returns the ids of the file nodes that the map is limited to. Null for all. */
export function chapterFiles(): ReadonlySet<string> | null {
  const chapter = openChapter()
  if (!chapter || mapFilters.chapterShownAll === chapterKey(chapter)) return null
  return new Set(chapter.parts[chapter.part]!.files.map((path) => `file:${path}`).filter(nodeById))
}

/** Identifies what the map shows. The positions of moved boxes are stored under this key. */
export function mapKey(): string {
  const hidden = [...mapFilters.hiddenKinds].sort()
  const chapter = chapterFiles() && reviewState.chapter
  return [
    pageState.openId ?? 'static',
    changedOnly.on && ':changed',
    chapter && `:part${chapter.part}`,
    hidden.length > 0 && `:no-${hidden.join('-')}`,
  ]
    .filter(Boolean)
    .join('')
}
