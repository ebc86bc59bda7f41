import { startFind } from '../../review/pane/find/find.ts'
import { startHistory } from './history.ts'

/** History, find, and the steps from file to file. */
export function startMoves(): void {
  startHistory()
  startFind()
}
