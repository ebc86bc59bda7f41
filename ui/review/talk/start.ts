import { startAgentTab } from './agent-tab.ts'
import { startCardControls } from './card-controls.ts'
import { startComposer } from './composer.ts'
import { startConfirm } from './confirm.ts'
import { startPrompt } from './prompt.ts'
import { startQuestionControls } from './question-controls.ts'

/** Puts conversations with agents in place. */
export function startTalk(): void {
  startComposer()
  startPrompt()
  startConfirm()
  startCardControls()
  startQuestionControls()
  startAgentTab()
}
