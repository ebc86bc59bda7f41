import { AGENT_NAMES, canBeWoken, type WakeableKind } from '../../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../../common/records/agents.ts'
import { defaultAgent } from '../../../core/change/changes.ts'
import { exportedPage } from '../../../core/state/state.ts'
import { copyText } from '../../../kit/toast.ts'
import { higherLayers } from '../../higher-layers.ts'
import {
  agentByKey,
  answerFirst,
  defaultSendTo,
  fixAction,
  newKind,
  type Recipients,
  recipients,
  STOPPED_HINT,
  sendToNow,
} from './agents.ts'
import { postAgentMessage } from './messages.ts'
import { choice } from './state.ts'

/** The action of the button in the Agent tab. */
export interface AgentSendAction {
  label: string
  hint: string
  tip: string
  /** Returns whether the text was sent. Otherwise, it stays in the text field. */
  run?(text: string): Promise<boolean>
  alt?: { label: string; run(text: string): Promise<boolean> }
}

interface Addressee {
  agent?: AgentSession
  /** Starts a new conversation with this agent. */
  start?: WakeableKind
}

/** Returns the recipient of the next message in the Agent tab. */
export function addressee(who: Recipients): Addressee {
  const { agentTabTo } = choice()
  const start = newKind(agentTabTo, who)
  if (start) return { start }
  const agent = agentByKey(agentTabTo, who) ?? defaultAgent(who)
  return agent ? { agent } : { start: who.review ? newKind(defaultSendTo(who), who) : undefined }
}

export function agentSendAction(who = recipients()): AgentSendAction {
  const { agent, start } = addressee(who)
  const send = (to: { to?: string; start?: WakeableKind }) => (text: string) => postAgentMessage(text, to)
  const hinted = (hint: string) => (who.stopped ? STOPPED_HINT : hint)
  if (start) {
    const name = AGENT_NAMES[start]
    const where = who.review ? 'this review’s checkout' : 'this worktree'
    return {
      label: 'Start',
      hint: hinted(`Starts in ${where} · it can edit files there`),
      tip: `${name} starts on this, with anything else waiting`,
      run: send({ start }),
    }
  }
  if (agent) {
    const { name, kind, state, asks, key } = agent
    const run = send({ to: key })
    if (state === 'idle' && canBeWoken(kind)) {
      const tip = `Wakes ${name} with this and anything else waiting`
      return { label: 'Send', hint: hinted(`${name} is idle · it gets this right away`), tip, run }
    }
    const hint = asks
      ? answerFirst(agent)
      : state === 'working'
        ? `${name} is working · gets it at its next step`
        : `${name} gets it when it next finishes a step`
    return { label: 'Send', hint: hinted(hint), tip: `Delivered to ${name} at its next step`, run }
  }
  if (who.connected) {
    const tip = 'Kept until an agent starts in this worktree'
    return { label: 'Queue', hint: hinted('Delivered when an agent starts here'), tip, run: send({}) }
  }
  return {
    label: 'Copy',
    hint: 'No agent connected · Copy as prompt',
    tip: 'Copy it to paste into your agent',
    async run(text) {
      await copyText(text, 'Copied. Paste it into your agent.')
      // Keep the text, because no agent has it yet.
      return false
    },
    ...(!exportedPage && {
      alt: {
        label: 'Connect an agent',
        async run() {
          higherLayers.openSetup('agents')
          return false
        },
      },
    }),
  }
}

/** Returns how an agent can be asked to fix something. The recipient is the same as in the composer. */
export function currentFixAction(): ReturnType<typeof fixAction> {
  const who = recipients()
  return fixAction(sendToNow(choice().sendTo, who), who)
}
