import { currentAgent } from '../../core/change/changes.ts'
import { browserState } from '../../core/engine/browser-info.ts'
import { engineIsLost } from '../../core/engine/engine-events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing } from '../../kit/pieces/icons.ts'
import { activeTab, tabLabel } from './stream/tabs.ts'

const failed = (error: string) => `Last try failed: ${error}`

/** Explains why there is no tab to watch, and offers the next step. Returns undefined if there is one. */
export function emptyHtml(canAsk: boolean): Html | undefined {
  const { info } = browserState
  const agent = currentAgent()?.name ?? 'the agent'
  const say = (title: string | Html, line?: string, rest?: Html) =>
    html`<h2>${title}</h2>${line && html`<p>${line}</p>`}${rest}`
  if (!info) return say(engineIsLost() ? 'Quillo isn’t running' : 'Starting the browser…')
  const { status, elsewhere } = info
  if (status.state === 'missing') {
    const about = 'A one-time download of about 90 MB.'
    if (status.installing) {
      const title = html`${dashedRing(true)} Installing Quillo’s browser…`
      return say(title, `${about} It’s separate from your own browser.`)
    }
    const line = status.error
      ? failed(status.error)
      : `Agents test in their own window-less browser, separate from yours. ${about}`
    return say(
      'Quillo’s browser isn’t installed',
      line,
      html`<button class="btn primary" data-bv="install">Install browser</button>`,
    )
  }
  // With `quillmap open`, there can be a tab without a connected agent.
  if (!activeTab() && !Object.values(info.connected).includes(true)) {
    const button = html`<button class="btn primary" data-settings="agents">Connect ${currentAgent()?.name ?? 'an agent'}’s browser</button>`
    const line = 'Agents without it use their own browser, which Quillo can’t show.'
    return say('Let agents test in a browser you can watch.', line, button)
  }
  if (status.state !== 'running') {
    const button = html`<button class="btn primary" data-bv="start">Start</button>`
    return say('The browser isn’t running', status.error && failed(status.error), button)
  }
  if (activeTab()) return undefined
  const rows = elsewhere.map(
    (tab) =>
      html`<li><span class="cut">${tabLabel(tab)}</span><small>${tab.where}</small><button class="link" data-bv-move="${tab.id}">Move here</button></li>`,
  )
  return say(
    'No browser activity yet.',
    `When ${agent} tests in the browser, you’ll see it here, live.`,
    html`${canAsk && html`<button class="btn" data-bv="ask">Ask ${agent} to test it ›</button>`}${rows.length > 0 && html`<h3>Open on other worktrees</h3><ul>${rows}</ul>`}`,
  )
}
