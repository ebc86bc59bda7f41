import { oncePer } from '../../../common/once.ts'
import type { FileNode } from '../../../common/records/map.ts'
import type { Story } from '../../../common/records/story.ts'
import { impactSeverity } from '../../core/change/change-words.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { mapLayout } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { toast } from '../../kit/toast.ts'
import { fileIssues } from '../issues/collect.ts'
import { cardKey } from '../issues/open-cards.ts'
import { changedFileOf, currentFile, openFileAt, selectedNode } from '../model/selection.ts'
import { diffState, issuesState } from '../model/state.ts'
import { needsAnswer } from '../model/thread-state.ts'
import { openThread } from '../talk/card-controls.ts'
import {
  type AttentionItem,
  type AttentionKind,
  attentionItems,
  kindOf,
  type Needs,
  needItems,
  nextItem,
  type Position,
} from './attention-items.ts'
import { reviewOrder } from './review-order.ts'

const orders = perAnalysis((analysis) =>
  oncePer((by: Story | typeof mapLayout.layoutPositions): readonly string[] =>
    'files' in by
      ? reviewOrder(
          analysis,
          by.files.map((file) => file.path),
          new Map(),
        )
      : reviewOrder(analysis, [], by),
  ),
)

export function reviewFileOrder(): readonly string[] {
  const { analysis, openId } = pageState
  const { story } = aidsState
  const isTold = story?.session === openId && story.files.length > 0
  return analysis ? orders(analysis)(isTold ? story : mapLayout.layoutPositions) : []
}

/** Returns the most urgent items of the open change. */
export function needsYou(): Needs {
  const breaks = (pageState.analysis?.nodes ?? [])
    .filter((node): node is FileNode => node.type === 'file' && node.impact?.kind === 'breaks')
    .sort((a, b) => Number(impactSeverity(b.impact) === 'bad') - Number(impactSeverity(a.impact) === 'bad'))
  return { questions: pageState.comments.filter(needsAnswer), breaks }
}

/** The item opened last, and where the cursor was then. An item without a line doesn't move the cursor. */
let last: { item: AttentionItem; place: string } | undefined

/** Opens the next (1) or previous (-1) item that needs attention, optionally of one kind. */
export function gotoAttention(step: 1 | -1, kind?: AttentionKind): void {
  const files = reviewFileOrder()
  const all = attentionItems(files, fileIssues, pageState.comments)
  const needs = kind ? [] : needItems(needsYou())
  const items = kind ? all.filter((item) => kindOf(item) === kind) : [...needs, ...all]
  const order = [...needs.map((item) => item.file), ...files]
  if (items.length === 0) {
    toast('No issues or comments here')
    return
  }
  const item = nextItem(items, order, position(order), step)
  if (!item) {
    toast(step > 0 ? 'No more issues or comments' : 'Nothing before this')
    return
  }
  if (item.issue) issuesState.openIssueCards.add(cardKey(item.issue, item.file, item.line))
  if (item.question) openThread(item.question)
  else openFileAt(item.file, item.line || undefined, { compose: false })
  last = { item, place: placeNow() }
}

function position(order: readonly string[]): Position {
  if (last?.place === placeNow()) return { file: order.indexOf(last.item.file), line: last.item.line }
  const path = currentFile()
  if (path === undefined) return { file: 0, line: -1 }
  const cursor = diffState.diffCursors.get(path)
  // Start after line 0 in an unchanged file: its own item is there, and is already open.
  const line = changedFileOf(selectedNode()!) ? -1 : 0
  return { file: order.indexOf(path), line: cursor?.startsWith('l:') ? Number(cursor.slice(2)) : line }
}

function placeNow(): string {
  const path = currentFile()
  return [pageState.openId, pageState.selectedId, path, path && diffState.diffCursors.get(path)].join('\n')
}
