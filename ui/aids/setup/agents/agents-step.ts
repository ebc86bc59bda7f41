import { AGENT_FACTS, AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import type { AgentKind } from '../../../../common/records/agents.ts'
import type { BrowserInfo } from '../../../../common/records/browser.ts'
import type { SetupAgent, SetupInfo } from '../../../../common/records/setup.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { AGENT_LOOKS } from '../../../kit/pieces/agents.ts'
import { dashedRing, icons } from '../../../kit/pieces/icons.ts'
import { thisMachine } from '../../../kit/pieces/keys.ts'
import { browserToolReady, shownAgents } from '../setup-info.ts'
import type { Setup } from '../state.ts'
import { agentNameHtml, exactLinesHtml, GET_NODE } from './agent-rows.ts'
import { agentNotes } from './connections.ts'

/** State of the step that isn't part of `Setup`. */
export interface AgentsView {
  info: SetupInfo | undefined
  browser: BrowserInfo | undefined
  /** Whether the prompt was copied and the page waits for an agent to follow it. */
  waiting: boolean
  /** The agent whose menu is open. */
  menu: AgentKind | undefined
}

/** Renders the second step, which connects all agents with one prompt, or each one separately. */
export function agentsStepHtml(setup: Setup, view: AgentsView): Html {
  const { info, browser } = view
  const shown = info ? shownAgents(info) : []
  const ready = shown.length > 0 && shown.every((agent) => browserToolReady(agent, browser))
  const others = info?.agents.filter((agent) => !shown.includes(agent)) ?? []
  return html`<h2>Connect your agents</h2><p class="lead">Your comments reach them, and you can watch them test.</p>${
    info
      ? html`${shown.length > 0 && (ready ? allConnectedHtml(shown) : promptHtml(shown, view.waiting))}
        <h3>${ready || shown.length === 0 ? 'Your agents' : 'or connect each one'}</h3>
        <div class="agents">${shown.map((agent) => setupAgentRowHtml(agent, setup, view))}${others.map(
          ({ kind }) =>
            html`<div class="agitem absent"><div class="agname">${agentNameHtml(kind)}<small>Not installed</small></div></div>`,
        )}</div>${setup.connected.length > 0 && html`<p class="fine">Restart any open agents so they pick this up.</p>`}`
      : html`<p class="waits" role="status">${dashedRing(true)}Looking for agents…</p>`
  }<footer>${!ready && html`<button class="link" data-advance>Skip for now</button>`}<button class="btn${ready && ' primary'}" data-advance>Continue</button></footer>${
    setup.sheet && connectSheetHtml(setup, setup.sheet, info, browser)
  }`
}

function allConnectedHtml(shown: readonly SetupAgent[]): Html {
  const where = [AGENT_NAMES[shown[0]!.kind], 'both', 'all three'][shown.length - 1] ?? 'all of them'
  return html`<div class="bigbox ready" role="status">${icons.check}<div><b>All agents connected</b><p>Comments and the browser work in ${where}.</p></div></div>`
}

function promptHtml(shown: readonly SetupAgent[], waiting: boolean): Html {
  const names = shown.map(({ kind }) => AGENT_NAMES[kind])
  const list = [names.slice(0, -1).join(', '), names.at(-1)].filter(Boolean).join(' or ')
  return html`<div class="bigbox"><span class="logos">${shown.map(({ kind }) => AGENT_LOOKS[kind].logo)}</span><b>Let your agent do it</b><p>Paste one prompt into ${list}. It sets up every agent on ${thisMachine()}.</p>${
    waiting
      ? html`<button class="btn" aria-disabled="true">${icons.check}Copied</button><p class="waits" role="status">${dashedRing(true)}Waiting for your agent… <button class="link" data-copyprompt>Copy again</button></p>`
      : html`<button class="btn primary" data-copyprompt>${icons.copy}Copy setup prompt</button>`
  }</div>`
}

function setupAgentRowHtml(agent: SetupAgent, setup: Setup, { browser, menu }: AgentsView): Html {
  const { kind, connected } = agent
  const ready = browserToolReady(agent, browser)
  const hasBrowser = browser?.connected[kind] === true
  const name = AGENT_NAMES[kind]
  const action = setup.connecting.includes(kind)
    ? html`<button class="btn" disabled>${dashedRing(true)}Connecting</button>`
    : ready
      ? html`<span class="ok">${icons.check}Connected</span>`
      : html`<button class="btn" data-connectagent="${kind}" aria-label="Connect ${name}">Connect</button>`
  return html`<div class="agitem"><div class="agname">${agentNameHtml(kind)}${action}<button id="more-${kind}" class="ibtn" data-agentmenu="${kind}" aria-label="More for ${name}" aria-haspopup="menu" aria-expanded="${String(menu === kind)}">${icons.dots}</button></div>${noteHtml(
    agent,
    setup,
    browser,
  )}${
    menu === kind &&
    html`<div id="menu-${kind}" class="menu" role="menu" aria-label="${name}"><button role="menuitem" data-agentdo="see ${kind}">See what changes</button><button role="menuitem" data-agentdo="copy ${kind}">Copy prompt for ${name}</button>${
      (connected || hasBrowser) && html`<button role="menuitem" data-agentdo="disconnect ${kind}">Disconnect</button>`
    }</div>`
  }</div>`
}

function noteHtml(agent: SetupAgent, { connected }: Setup, browser: BrowserInfo | undefined): Html | undefined {
  const { kind } = agent
  const error = agentNotes.errors.get(kind)
  if (error) return html`<p class="agnote" role="status">${error}</p>`
  const { approval } = AGENT_FACTS[kind]
  if (approval && connected.includes(kind) && browserToolReady(agent, browser)) {
    return html`<p class="agnote">Type <code>${approval}</code> in ${AGENT_NAMES[kind]} once to approve</p>`
  }
  if (browser?.npx === false && !browser.connected[kind])
    return html`<p class="agnote">Browser needs Node.js · ${GET_NODE}</p>`
  return undefined
}

function connectSheetHtml(
  { lines }: Setup,
  kind: AgentKind,
  info: SetupInfo | undefined,
  browser: BrowserInfo | undefined,
): Html {
  const name = AGENT_NAMES[kind]
  const agent = info?.agents.find((each) => each.kind === kind)
  return html`<div id="connectSheet" class="sheet"><div role="dialog" aria-modal="true" aria-labelledby="connectTitle" class="card"><h2 id="connectTitle">What Connect changes for ${name}</h2>
    <dl><dt>Comments</dt><dd>Adds Quillo hooks to ${name}'s settings, so your comments reach it.</dd><dt>Browser</dt><dd>Adds the Quillo browser tool, so you can watch it test.</dd></dl>
    <p class="fine">Disconnect in the ⋯ menu takes them out again. <button id="connectLines" class="link">${lines ? 'Hide' : 'Show'} exact lines</button></p>${
      lines && exactLinesHtml(lines)
    }<footer><button id="connectClose" class="btn">Close</button>${
      agent &&
      !browserToolReady(agent, browser) &&
      html`<button class="btn primary" data-connectagent="${kind}">Connect</button>`
    }</footer></div></div>`
}
