import { currentStep, stepLine, tourState } from '../../../core/walk-model.ts'
import { openFileAt } from '../../../review/model/selection.ts'
import { openAgentTab } from '../../../review/talk/agent-tab.ts'
import { addRequest, agentBox } from '../../../review/talk/sending/drafts.ts'
import { plainText } from '../../../text/inline.ts'
import { leaveWalkthrough } from './leaving.ts'

/** Adds a text to the user's draft for the agent, without sending it. */
export function askAgent(text: string): void {
  // The Agent tab replaces the open walkthrough.
  leaveWalkthrough()
  addRequest(agentBox(), text)
  openAgentTab()
}

export function commentOnStep(): void {
  const step = currentStep()
  if (!step) return
  // The walkthrough of an answer shows earlier code, whose lines can't have comments.
  if (tourState.tour?.sub) askAgentAboutStep()
  else openFileAt(step.file, stepLine(step))
}

/** Prepares a message to the agent with this text, or about the current step. */
export function askAgentAboutStep(text?: string): void {
  askAgent(text ?? aboutStep(plainText(currentStep()?.text ?? '') || 'this area'))
}

/** Returns the start of a message about the current step. */
export function aboutStep(text: string): string {
  const step = currentStep()
  return step ? `About ${step.file}:${stepLine(step)}: ${text} ` : 'About the walkthrough: '
}
