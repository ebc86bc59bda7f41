import type { OtherTab } from '../../../common/records/browser.ts'
import { browserState } from '../../core/browser-info.ts'
import { currentChange, latestAgent } from '../../core/changes.ts'
import { isOpen, type Layer } from '../../core/layers.ts'
import { type Html, html } from '../../kit/html.ts'
import { dashedRing, icons } from '../../kit/icons.ts'
import { browserDevices } from './input.ts'
import { overlay } from './overlay.ts'
import { activeTab, agentBrowsing, isPageUrl, liveState, shownUrl, tabLabel, worktreeBrowserTabs } from './tabs.ts'

/** One button a tab, and one for a new one. */
export function tabsHtml(): Html {
  const tabs = worktreeBrowserTabs().map((tab) => {
    const { id, url, favicon = '' } = tab
    const isShown = id === liveState.activeTab
    const icon = /^(?:https?:|data:image\/)/.test(favicon) && html`<img src="${favicon}" alt="">`
    return html`<div role="tab" id="bvTab-${id}" class="bvtab${isShown && ' on'}" data-bv-tab="${id}" aria-selected="${String(isShown)}" tabindex="0" data-tip="${url}"><i>${icon || icons.globe}</i><span class="cut">${tabLabel(tab)}</span><button class="ibtn" data-bv-close="${id}" aria-label="Close tab" data-tip="Close tab">${icons.close}</button></div>`
  })
  return html`${tabs}<button id="bvNew" class="ibtn" aria-label="New tab" data-tip="New tab">+</button>`
}

export interface BarLayers {
  devices: Layer
  more: Layer
}

/** What can be done with the watched tab, and who has it in hand. While its address is edited, a field stands in its place. */
export function barHtml(layers: BarLayers, isEditing = false): Html {
  const { page, inControl, device } = liveState
  const url = shownUrl()
  const isPage = isPageUrl(url)
  const agent = agentName('Agent')
  const button = (does: string, label: string, glyph: string, off: boolean) =>
    html`<button class="ibtn" data-bv="${does}" aria-label="${label}" data-tip="${label}" disabled="${off && ''}">${glyph}</button>`
  return html`${button('back', 'Back', '←', page?.back === false)}${button('forward', 'Forward', '→', page?.forward === false)}${
    page?.loading ? button('stop', 'Stop loading', '✕', false) : button('reload', 'Reload', '↻', !isPage)
  }${
    isEditing
      ? html`<div class="bvurl editing"><input id="bvInput" class="field" aria-label="Address" value="${isPage && url}"></div>`
      : html`<div class="bvurl">${page?.loading ? dashedRing(true) : html`<i aria-hidden="true">${url.startsWith('https:') ? icons.lock : icons.globe}</i>`}<button id="bvAddress" class="cut" aria-label="Address: ${url}" data-tip="${isPage && url}">${addressHtml(url)}</button><small>${statusHtml(agent)}</small></div>`
  }${
    isPage &&
    html`<button id="bvAnnotate" class="btn${overlay.on() && ' on'}" aria-pressed="${String(overlay.on())}" data-tip="Leave notes on the page for ${agent}" data-key="a">Annotate${overlay.count() > 0 && html` <b>${overlay.count()}</b>`}</button>`
  }${
    inControl
      ? html`<button id="bvControl" class="btn primary" data-tip="Give the browser back" data-key="⌘Esc">Give back</button>`
      : html`<button id="bvControl" class="btn" data-tip="Click, scroll and type in the page yourself" data-key="t">Take control</button>`
  }<span class="anchor"><button id="bvDeviceBtn" class="ibtn${device && ' on'}" aria-label="View as" aria-expanded="${String(isOpen(layers.devices))}" data-tip="${device ? `Viewing as ${browserDevices[device].label}` : 'View as a phone or tablet'}">${icons.phone}</button>${isOpen(layers.devices) && devicesHtml()}</span><span class="anchor"><button id="bvMoreBtn" class="ibtn" aria-label="More" aria-expanded="${String(isOpen(layers.more))}" data-tip="Open, copy, close">⋯</button>${isOpen(layers.more) && moreHtml(isPage)}</span>`
}

/** The agent that was last at it, by its name. */
export const agentName = (otherwise: string): string => {
  const change = currentChange()
  return (change && latestAgent(change)?.name) || otherwise
}

function statusHtml(agent: string): Html {
  if (liveState.inControl) return html`You have control`
  if (agentBrowsing()) return html`<i class="dot work"></i>${agent} browsing`
  return currentChange()?.agents.length ? html`<i class="dot"></i>${agent} idle` : html``
}

function addressHtml(url: string): Html {
  if (!isPageUrl(url)) return html`Enter a URL`
  if (!/^https?:/.test(url)) return html`${url}`
  const { host, pathname, search, hash } = new URL(url)
  const rest = pathname + search + hash
  return html`<b>${host}</b>${rest !== '/' && rest}`
}

function devicesHtml(): Html {
  const row = (key: string, label: string, size: string) =>
    html`<button data-bv-device="${key}" role="menuitemradio" aria-checked="${String(liveState.device === key)}">${liveState.device === key && '✓ '}${label}<small>${size}</small></button>`
  const devices = Object.entries(browserDevices).map(([key, { label, w, h }]) => row(key, label, `${w} × ${h}`))
  return html`<div id="bvDevices" class="menu" role="menu"><h4>View as</h4>${row('', 'Desktop', 'Fits the pane')}${devices}</div>`
}

function moreHtml(isPage: boolean): Html {
  const elsewhere = browserState.info?.elsewhere ?? []
  return html`<div id="bvMore" class="menu" role="menu">${isPage && html`<button data-bv="open">Open in your browser</button><button data-bv="copyUrl">Copy URL</button>`}<button data-bv="copyShot">Copy screenshot</button><hr><button data-bv="close">Close tab</button>${elsewhere.length > 0 && html`<hr><h4>Move here from</h4>${elsewhere.map(otherTabHtml)}`}</div>`
}

const otherTabHtml = (tab: OtherTab) =>
  html`<button data-bv-move="${tab.id}">${tabLabel(tab)}<small>${tab.where}</small></button>`

/** What is missing before there is anything to watch, and the one step that helps; nothing while there is. */
export function emptyHtml(canAsk: boolean): Html | undefined {
  const { info } = browserState
  const agent = agentName('the agent')
  const say = (title: string | Html, line?: string, rest?: Html) =>
    html`<h3>${title}</h3>${line && html`<p>${line}</p>`}${rest}`
  if (!info) return say('Starting the browser…')
  const { status, elsewhere } = info
  if (status.state === 'missing') {
    const about = 'A one-time download of about 90 MB.'
    if (status.installing) {
      const title = html`${dashedRing(true)} Installing Quillo’s browser…`
      return say(title, `${about} It’s separate from your own browser.`)
    }
    const line = status.error
      ? `Last try failed: ${status.error}`
      : `Agents test in their own window-less browser, separate from yours. ${about}`
    return say(
      'Quillo’s browser isn’t installed',
      line,
      html`<button class="btn primary" data-bv="install">Install browser</button>`,
    )
  }
  // `quillmap open` shows a page without the tool, too.
  if (!activeTab() && !Object.values(info.connected).includes(true)) {
    const button = html`<button class="btn primary" data-bv="connect">Connect ${agentName('an agent')}’s browser</button>`
    const line = 'Agents without it use their own browser, which Quillo can’t show.'
    return say('Let agents test in a browser you can watch.', line, button)
  }
  if (status.state !== 'running')
    return say('The browser isn’t running', undefined, html`<button class="btn primary" data-bv="start">Start</button>`)
  if (activeTab()) return undefined
  const rows = elsewhere.map(
    (tab) =>
      html`<li><span class="cut">${tabLabel(tab)}</span><small>${tab.where}</small><button class="link" data-bv-move="${tab.id}">Move here</button></li>`,
  )
  return say(
    'No browser activity yet.',
    `When ${agent} tests in the browser, you’ll see it here, live.`,
    html`${canAsk && html`<button class="btn" data-bv="ask">Ask ${agent} to test it ›</button>`}${rows.length > 0 && html`<h4>Open on other worktrees</h4><ul>${rows}</ul>`}`,
  )
}
