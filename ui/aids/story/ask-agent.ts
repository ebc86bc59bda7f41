import { ports } from '../../core/ports.ts'
import { openAgentTab } from '../../review/talk/agent-tab.ts'
import { addRequest, agentBox } from '../../review/talk/drafts.ts'

/** Begins a message to the change's agent, behind what the person had begun to write. It isn't sent. */
export function askAgent(text: string): void {
  // The conversation takes the place of an open walkthrough.
  ports.aids.leaveWalkthrough()
  addRequest(agentBox(), text)
  openAgentTab()
}
