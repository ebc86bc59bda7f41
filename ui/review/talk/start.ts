import { onReplaced } from '../../core/state/per-change.ts'
import { startAgentTab } from './agent-tab.ts'
import { startCardControls } from './card-controls.ts'
import { startQuestionControls } from './cards/question-controls.ts'
import { startPrompt } from './prompt.ts'
import { startComposer } from './sending/composer.ts'
import { startConfirm } from './sending/confirm.ts'
import { leaveTexts } from './unsent.ts'

export function startTalk(): void {
  startComposer()
  startPrompt()
  startConfirm()
  startCardControls()
  startQuestionControls()
  startAgentTab()
  onReplaced(leaveTexts)
}
