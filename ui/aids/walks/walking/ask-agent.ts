import { currentStep, stepLine, tourState } from '../../../core/walk-model.ts'
import { openFileAt } from '../../../review/model/selection.ts'
import { openAgentTab } from '../../../review/talk/agent-tab.ts'
import { addRequest, agentBox } from '../../../review/talk/sending/drafts.ts'
import { plainText } from '../../../text/inline.ts'
import { leaveWalkthrough } from './leaving.ts'

/** Begins a message to the change's agent, behind what the person had begun to write. It isn't sent. */
export function askAgent(text: string): void {
  // The conversation takes the place of an open walkthrough.
  leaveWalkthrough()
  addRequest(agentBox(), text)
  openAgentTab()
}

/** Begins a comment on the current step. */
export function commentOnStep(): void {
  const step = currentStep()
  if (!step) return
  // An answer's edits are shown as they were: their lines take no comments.
  if (tourState.tour?.sub) askAgentAboutStep()
  else openFileAt(step.file, stepLine(step))
}

/** Begins a message to the agent: this text, or one about the current step. */
export function askAgentAboutStep(text?: string): void {
  askAgent(text ?? aboutStep(plainText(currentStep()?.text ?? '') || 'this area'))
}

/** How a message to the agent begins that is about the current step. */
export function aboutStep(text: string): string {
  const step = currentStep()
  return step ? `About ${step.file}:${stepLine(step)}: ${text} ` : 'About the walkthrough: '
}
