import { expect, test } from 'vitest'
import type { AgentSession } from '../../../../common/records/agents.ts'
import type { Recipients } from './agents.ts'
import { agentSendAction } from './send-action.ts'

const agent = (kind: AgentSession['kind'], state: AgentSession['state']): AgentSession => {
  return { key: `${kind}:1`, kind, name: kind, sessionId: '1', state, lastSeen: 0 }
}
const NOBODY: Recipients = { saved: false, stopped: false, review: false, agents: [], connected: false, kinds: [] }
const CONNECTED: Recipients = { ...NOBODY, connected: true, kinds: ['codex'], fresh: 'codex' }

test.each<[label: string, hint: string, who: Recipients]>([
  ['Copy', 'No agent connected · Copy as prompt', NOBODY],
  ['Queue', 'Delivered when an agent starts here', CONNECTED],
  ['Start', 'Starts in this review’s checkout · it can edit files there', { ...CONNECTED, review: true }],
  ['Send', 'codex is idle · it gets this right away', { ...CONNECTED, agents: [agent('codex', 'idle')] }],
  ['Send', 'codex is working · gets it at its next step', { ...CONNECTED, agents: [agent('codex', 'working')] }],
  ['Send', 'cursor gets it when it next finishes a step', { ...CONNECTED, agents: [agent('cursor', 'idle')] }],
])('%s: %s', (label, hint, who) => {
  expect(agentSendAction(who)).toMatchObject({ label, hint })
})
