import { AGENT_NAMES, canBeWoken, type WakeableKind } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { agentStateText, changeOpen } from '../../core/change/changes.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { menuGroupHtml } from '../../kit/pieces/sections.ts'
import { minutesAgo, plural } from '../../kit/pieces/text.ts'
import { higherLayers } from '../higher-layers.ts'
import { recipients, shortSessionId } from './sending/agents.ts'
import { inProgress } from './sending/state.ts'
import { sendWaitingNow, startNewConversation } from './waiting.ts'

/** Counts the waiting comments. With an agent, only those that it would get. */
function waitingCount(agent?: AgentSession): number {
  return pageState.comments.filter(
    ({ status, delivered, to }) => status === 'open' && !delivered && (!agent || !to || to === agent.key),
  ).length
}

/** Renders the agents of the open change as a section of a menu, with buttons that send them the waiting comments. */
export function renderAgentsMenu(): Html {
  if (exportedPage || !changeOpen()) return html``
  const who = recipients()
  const waiting = waitingCount()
  const none = who.connected
    ? who.review
      ? 'No agent on this review yet'
      : 'Waiting for an agent to start here'
    : 'No agent connected'
  return menuGroupHtml('Agents', [
    who.agents.map(agentRow),
    who.agents.length === 0 && html`<p class="note">${none}</p>`,
    waiting > 0 &&
      !inProgress.sendingTo &&
      who.kinds.map(
        (kind) =>
          html`<button role="menuitem" data-start="${kind}">Send ${plural(waiting, 'comment')} to a new ${AGENT_NAMES[kind]} conversation</button>`,
      ),
    who.agents.length === 0 && html`<button role="menuitem" data-setup="agents">Connect an agent…</button>`,
  ])
}

/** Returns the class of the dot that shows an agent's state. */
export function agentDot(agent: AgentSession | undefined): 'need' | 'work' | 'idle' {
  if (agent?.asks) return 'need'
  return agent?.state === 'working' ? 'work' : 'idle'
}

function agentRow(agent: AgentSession): Html {
  const { key, name, kind, state, lastSeen, sessionId, elsewhere } = agent
  const isIdle = state === 'idle'
  const words = isIdle ? `idle ${minutesAgo(lastSeen).replace(/ ago$/, '')}` : agentStateText(agent)
  const waiting = isIdle && canBeWoken(kind) ? waitingCount(agent) : 0
  const tip = `${shortSessionId(sessionId)}${elsewhere ? ` · now in ${elsewhere}` : ''}`
  return html`<div class="agentrow" title="${tip}"><i class="dot ${agentDot(agent)}"></i><span class="cut">${name} · ${words}</span>${
    waiting > 0 &&
    html`<button class="link" role="menuitem" data-send-now="${key}" disabled="${inProgress.sendingTo !== '' && ''}">${inProgress.sendingTo === key ? 'Sending…' : `Send ${waiting} now`}</button>`
  }</div>`
}

/** Handles all lists of agents. `closeMenu` closes the menu of the Agent tab. */
export function startAgentsMenu(closeMenu: () => void): void {
  on('click', '[data-send-now]', ({ dataset }) => void sendWaitingNow(dataset.sendNow!))
  on('click', '[data-start]', ({ dataset }) => {
    closeMenu()
    void startNewConversation(dataset.start as WakeableKind)
  })
  on('click', '[data-setup="agents"]', () => {
    closeMenu()
    higherLayers.openSetup('agents')
  })
}
