import { setView } from '../../core/state/redraw.ts'
import { on } from '../../kit/events.ts'
import { startAdding } from './adding.ts'
import { startConnecting } from './agents/step-actions.ts'
import { advanceSetup, applyWorkPicks, leaveSetup, openSetup } from './setup-sheet.ts'
import { drawSetup } from './sheet-view.ts'
import { startPicks } from './work-pick.ts'

export function startSetup(): void {
  setView('setup', drawSetup)
  startPicks()
  on('click', '#pickApply', () => void applyWorkPicks())
  on('click', '#setupClose', leaveSetup)
  on('click', '#setup [data-advance]', () => void advanceSetup())
  startAdding()
  on('click', '[data-connect]', () => openSetup('agents'))
  startConnecting()
}
