import { ports } from '../core/ports.ts'
import { pageState } from '../core/state.ts'
import { reviewOrder } from './review-order.ts'
import { mapLayout } from './state.ts'

/** The open change's files in review order. */
export function reviewFileOrder(): string[] {
  const { A, cur } = pageState
  const { story } = ports.aids.state()
  const told = story?.session === cur ? story.files.map((file) => file.path) : []
  return A ? reviewOrder(A, told, mapLayout.layoutPositions) : []
}

/** Goes to the next (1) or previous (-1) issue or comment, or to one of a kind. */
export function gotoAttention(_step: 1 | -1, _kind?: 'issue' | 'answer' | 'comment'): void {}
