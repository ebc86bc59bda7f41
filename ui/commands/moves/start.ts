import { fill } from '../../core/ports.ts'
import { startFind } from '../../review/pane/find.ts'
import { openFilePicker, startFilePicker } from '../../shell/files/file-picker.ts'
import { stepFile } from '../../shell/files/file-steps.ts'
import { startHistory } from './history.ts'

/** History, find, and the steps from file to file. */
export function startMoves(): void {
  fill('shell', { stepFile, openFilePicker })
  startHistory()
  startFind()
  startFilePicker()
}
