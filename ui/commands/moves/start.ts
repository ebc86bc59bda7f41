import { startFind } from '../../review/pane/find/find.ts'
import { startHistory } from './history.ts'

export function startMoves(): void {
  startHistory()
  startFind()
}
