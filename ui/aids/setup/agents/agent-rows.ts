import { AGENT_FACTS, AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import { engineUrl } from '../../../../common/engine-api.ts'
import type { AgentKind } from '../../../../common/records/agents.ts'
import type { BrowserInfo } from '../../../../common/records/browser.ts'
import type { SetupAgent } from '../../../../common/records/setup.ts'
import { browserState } from '../../../core/engine/browser-info.ts'
import { on } from '../../../kit/events.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { AGENT_LOOKS } from '../../../kit/pieces/agents.ts'
import { dashedRing, icons } from '../../../kit/pieces/icons.ts'
import { thisMachine } from '../../../kit/pieces/keys.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { agentMark } from '../../../review/parts/comment-rows.ts'
import {
  agentNotes,
  changeBrowser,
  changePart,
  copyPrompt,
  drawAgents,
  exactLines,
  type Part,
  refreshSetupInfo,
} from './connections.ts'

/** Agents start the browser tool with npx, which comes with Node. */
export const GET_NODE = html`<a class="link" href="https://nodejs.org/en/download" target="_blank" rel="noopener noreferrer">Get Node</a>`

export function agentNameHtml(kind: AgentKind): Html {
  return html`${agentMark(AGENT_NAMES[kind])}<b>${AGENT_NAMES[kind]}</b>`
}

/** Renders the lines that connecting adds to an agent's settings. */
export function exactLinesHtml(lines: readonly string[]): Html {
  return html`<pre class="exact">${lines.length ? lines.map((line) => `+ ${line}`).join('\n') : 'Nothing to add.'}</pre>`
}

/** Renders an agent in the settings, where hooks and browser are connected separately. */
export function agentRowHtml({ kind, present, connected }: SetupAgent): Html {
  if (!present && !connected) {
    return html`<div class="agitem absent"><div class="agname">${agentNameHtml(kind)}<small>Not found on ${thisMachine()}</small></div></div>`
  }
  const { errors, previews } = agentNotes
  const { approval } = AGENT_FACTS[kind]
  const note = errors.get(kind)
  const lines = [previews.browser.get(kind), previews.hooks.get(kind)]
  return html`<div class="agitem"><div class="agname">${agentNameHtml(kind)}</div>${hooksRowHtml(kind, connected)}${browserSubRowHtml(kind, browserState.info)}${
    connected &&
    approval &&
    html`<p class="fine">Approve the hooks once in ${AGENT_NAMES[kind]} with <code>${approval}</code></p>`
  }${note && html`<p class="agnote" role="status">${note}</p>`}${lines.map((each) => each && exactLinesHtml(each))}</div>`
}

function hooksRowHtml(kind: AgentKind, connected: boolean): Html {
  return agentSubRowHtml(
    'Hooks',
    'Comments reach it',
    partControls('hooks', kind, connected),
    !connected && `Adds hooks to ${AGENT_LOOKS[kind].hooksFile}`,
  )
}

/** Renders whether an agent has the browser tool, and buttons to change that. Undefined until this is known. */
export function browserSubRowHtml(kind: AgentKind, info: BrowserInfo | undefined): Html | undefined {
  if (!info) return undefined
  const connected = info.connected[kind]
  if (!connected && !info.npx) {
    const tip = 'The agent starts the browser tool with npx, which comes with Node.js'
    return agentSubRowHtml('Browser', 'Needs Node.js', GET_NODE, tip)
  }
  const { approval } = AGENT_FACTS[kind]
  const text = connected && approval ? `Watch it test · approve once if ${AGENT_NAMES[kind]} asks` : 'Watch it test'
  return agentSubRowHtml(
    'Browser',
    text,
    partControls('browser', kind, connected),
    !connected && AGENT_LOOKS[kind].browserTip,
  )
}

function agentSubRowHtml(label: string, text: string, controls: Html, tip: string | false): Html {
  return html`<div class="part"><span>${label}</span><small class="cut" data-tip="${tip || text}">${text}</small><span class="acts">${controls}</span></div>`
}

function partControls(part: Part, kind: AgentKind, connected: boolean): Html {
  const act = (doing: string, label: string, look: string, tip?: string) =>
    html`<button class="${look}" data-agpart="${part} ${kind} ${doing}" aria-label="${label}: ${part} of ${AGENT_NAMES[kind]}" data-tip="${tip}">${label}</button>`
  if (connected) return html`<span class="ok">${icons.check}Connected</span> · ${act('undo', 'Undo', 'link')}`
  const adds = part === 'hooks' ? 'add the hooks itself' : 'add the browser itself'
  return html`${act('preview', agentNotes.previews[part].has(kind) ? 'Hide' : 'Preview', 'link')} · ${act(
    'prompt',
    'Copy prompt',
    'link',
    `Copy a prompt that asks ${AGENT_NAMES[kind]} to ${adds}`,
  )}${act('connect', 'Connect', 'btn')}`
}

export function browserStatusRowHtml(info: BrowserInfo | undefined): Html | undefined {
  if (!info) return undefined
  const { status, tabs } = info
  const row = (text: Html, doing?: string, label?: string) =>
    html`<p class="agbrowser">${text}${doing && html` · <button class="link" data-agbrowser="${doing}">${label}</button>`}</p>`
  if (status.state === 'running') {
    const pages = tabs.filter(({ url }) => /^(https?|file):/.test(url))
    return row(
      html`Agents’ browser · running · <code>localhost:${status.port}</code> · ${plural(pages.length, 'tab')}`,
      'stop',
      'Stop',
    )
  }
  if (status.state === 'stopped') return row(html`Agents’ browser · stopped`, 'start', 'Start')
  if (status.installing) return row(html`${dashedRing(true)} Agents’ browser · installing (about 90 MB, one time)`)
  const why = status.error ? `last try failed: ${status.error}` : 'about 90 MB, separate from your browser'
  return row(html`Agents’ browser · not installed · ${why}`, 'install', 'Install')
}

const ACTIONS: Record<string, (part: Part, kind: AgentKind) => Promise<void>> = {
  async preview(part, kind) {
    const shown = agentNotes.previews[part]
    const lines = shown.has(kind) ? undefined : await exactLines(part, kind)
    // Only show the lines of one agent at a time.
    shown.clear()
    if (lines) shown.set(kind, lines)
    drawAgents()
  },
  async prompt(part, kind) {
    const url = engineUrl(part === 'hooks' ? 'GET /api/hooks/prompt' : 'GET /api/browser/prompt', { kind })
    await copyPrompt(url, `Copied · paste it into ${AGENT_NAMES[kind]} and it adds the ${part}`)
  },
  connect: (part, kind) => change(part, kind, true),
  undo: (part, kind) => change(part, kind, false),
}

async function change(part: Part, kind: AgentKind, wanted: boolean): Promise<void> {
  const error = await changePart(part, kind, wanted)
  const restart = part === 'browser' && wanted ? `Restart ${AGENT_NAMES[kind]} so it picks up the browser.` : ''
  agentNotes.errors.set(kind, error ?? restart)
  agentNotes.previews[part].clear()
  await refreshSetupInfo()
}

export function startAgentRows(): void {
  on('click', '[data-agpart]', (button) => {
    const [part, kind, doing] = button.dataset.agpart!.split(' ') as [Part, AgentKind, string]
    const isChange = doing === 'connect' || doing === 'undo'
    void whileDisabled(isChange && button, ACTIONS[doing]!(part, kind))
  })
  on(
    'click',
    '[data-agbrowser]',
    (button) =>
      void whileDisabled(button, changeBrowser(button.dataset.agbrowser as Parameters<typeof changeBrowser>[0])),
  )
}

/** Prevents further clicks until the promise resolves. */
async function whileDisabled(button: HTMLElement | false, done: Promise<void>): Promise<void> {
  if (button) (button as HTMLButtonElement).disabled = true
  await done
  if (button) (button as HTMLButtonElement).disabled = false
}
