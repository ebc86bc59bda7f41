import { fill } from '../../core/ports.ts'
import { openFilePicker, startFilePicker } from './file-picker.ts'
import { stepFile } from './file-steps.ts'
import { highlightFinds, startFind } from './find.ts'
import { startHistory } from './history.ts'

/** History, find, and the steps from file to file. */
export function startMoves(): void {
  fill('shell', { stepFile, openFilePicker, highlightFinds })
  startHistory()
  startFind()
  startFilePicker()
}
