import { ports } from '../../core/ports.ts'
import { pageState } from '../../core/state.ts'
import { toast } from '../../kit/toast.ts'
import { type AttentionItem, type AttentionKind, attentionItems, kindOf, nextItem } from './attention-items.ts'
import { reviewOrder } from './review-order.ts'
import { codeFileOf, openFileAt, selectedNode } from './selection.ts'
import { diffState, issuesState, mapLayout } from './state.ts'

/** The open change's files in review order. */
export function reviewFileOrder(): string[] {
  const { A, cur } = pageState
  const { story } = ports.aids.state()
  const told = story?.session === cur ? story.files.map((file) => file.path) : []
  return A ? reviewOrder(A, told, mapLayout.layoutPositions) : []
}

/** The item gone to last, and the cursor of its file then: a comment on a whole file doesn't move it. */
let last: { item: AttentionItem; cursor: string | undefined } | undefined

/** Goes to the next (1) or previous (-1) issue or comment, or to one of a kind. */
export function gotoAttention(step: 1 | -1, kind?: AttentionKind): void {
  const order = reviewFileOrder()
  const all = attentionItems(order, ports.review.fileIssues, pageState.comments)
  const items = kind ? all.filter((item) => kindOf(item) === kind) : all
  if (items.length === 0) {
    toast('No issues or comments here')
    return
  }
  const item = nextItem(items, order, position(order), step)
  if (!item) {
    toast(step > 0 ? 'No more issues or comments' : 'Nothing before this')
    return
  }
  if (item.issue) issuesState.openIssueCards.add(`${item.issue}@${item.line}`)
  openFileAt(item.file, item.line || undefined, { compose: false })
  last = { item, cursor: diffState.diffCursors.get(item.file) }
}

/** Where the reviewer is. */
function position(order: readonly string[]): { file: number; line: number } {
  const node = selectedNode()
  const path = node && codeFileOf(node)
  if (path === undefined) return { file: 0, line: -1 }
  const cursor = diffState.diffCursors.get(path)
  const line = cursor?.startsWith('l:') ? Number(cursor.slice(2)) : -1
  const stays = last?.item.file === path && last.cursor === cursor
  return { file: order.indexOf(path), line: stays ? last!.item.line : line }
}
