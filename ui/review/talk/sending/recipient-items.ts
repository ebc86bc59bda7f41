import { AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import { agentStateText } from '../../../core/change/changes.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { type Recipients, shortSessionId } from './agents.ts'

/**
 * The items of a menu of recipients: the change's agents and new conversations. With `ids`, each agent shows a part of
 * its conversation's id.
 */
export function agentItemsHtml({ agents, kinds }: Recipients, chosen: string, { ids = false } = {}): Html {
  const item = (to: string, name: string, note: string) =>
    html`<button role="menuitemradio" data-to="${to}" aria-checked="${String(to === chosen)}">${name}<span class="end">${to === chosen && '✓'}</span><small>${note}</small></button>`
  return html`${agents.map((agent) => {
    const state = agentStateText(agent)
    return item(agent.key, agent.name, ids ? `${shortSessionId(agent.sessionId)} · ${state}` : state)
  })}${agents.length > 0 && kinds.length > 0 && html`<hr>`}${kinds.map((kind) =>
    item(`new:${kind}`, AGENT_NAMES[kind], 'new conversation'),
  )}`
}
