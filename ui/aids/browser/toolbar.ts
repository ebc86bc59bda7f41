import type { OtherTab } from '../../../common/records/browser.ts'
import { currentAgent, currentChange } from '../../core/change/changes.ts'
import { browserState } from '../../core/engine/browser-info.ts'
import { isOpen } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { menuGroupHtml } from '../../kit/pieces/sections.ts'
import { browserDevices } from './stream/input.ts'
import { overlay } from './stream/overlay.ts'
import {
  activeTab,
  agentBrowsing,
  isPageUrl,
  liveState,
  shownUrl,
  tabLabel,
  worktreeBrowserTabs,
} from './stream/tabs.ts'

export function tabsHtml(): Html {
  const tabs = worktreeBrowserTabs().map((tab) => {
    const { id, url, favicon = '' } = tab
    const isShown = id === liveState.activeTab
    const icon = /^(?:https?:|data:image\/)/.test(favicon) && html`<img src="${favicon}" alt="">`
    return html`<div id="bvTab-${id}" class="bvtab${isShown && ' on'}"><button data-bv-tab="${id}" aria-pressed="${String(isShown)}" data-tip="${url}"><i>${icon || icons.globe}</i><span class="cut">${tabLabel(tab)}</span></button><button class="ibtn" data-bv-close="${id}" aria-label="Close tab" data-tip="Close tab">${icons.close}</button></div>`
  })
  return html`${tabs}<button id="bvNew" class="ibtn" aria-label="New tab" data-tip="New tab">+</button>`
}

export const devicesMenu = menuLayer('bvDevices', 'bvDeviceBtn', drawBar)
export const moreMenu = menuLayer('bvMore', 'bvMoreBtn', drawBar)

let isEditing = false

/** Keeps the address field while the user types in it. */
export function drawBar(): void {
  if (!isEditing && activeTab()) draw(byId('bvBar'), barHtml())
}

/** Replaces the address with a text field. */
export function editAddress(): void {
  isEditing = true
  draw(byId('bvBar'), barHtml())
  const input = byId('bvInput') as HTMLInputElement
  input.focus()
  input.select()
}

export function stopEditing(): void {
  isEditing = false
  drawBar()
}

function barHtml(): Html {
  const { page, inControl, device } = liveState
  const url = shownUrl()
  const isPage = isPageUrl(url)
  const agent = currentAgent()?.name ?? 'Agent'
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
  }<span class="anchor"><button id="bvDeviceBtn" class="ibtn${device && ' on'}" aria-label="View as" aria-expanded="${String(isOpen(devicesMenu))}" data-tip="${device ? `Viewing as ${browserDevices[device].label}` : 'View as a phone or tablet'}">${icons.phone}</button>${isOpen(devicesMenu) && devicesHtml()}</span><span class="anchor"><button id="bvMoreBtn" class="ibtn" aria-label="More" aria-expanded="${String(isOpen(moreMenu))}" data-tip="Open, copy, close">⋯</button>${isOpen(moreMenu) && moreHtml(isPage)}</span>`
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
  return html`<div id="bvDevices" class="menu" role="menu">${menuGroupHtml('View as', [row('', 'Desktop', 'Fits the pane'), devices])}</div>`
}

function moreHtml(isPage: boolean): Html {
  const elsewhere = browserState.info?.elsewhere ?? []
  const entry = (action: string, label: string) => html`<button role="menuitem" data-bv="${action}">${label}</button>`
  return html`<div id="bvMore" class="menu" role="menu">${isPage && [entry('open', 'Open in your browser'), entry('copyUrl', 'Copy URL')]}${entry('copyShot', 'Copy screenshot')}<hr>${entry('close', 'Close tab')}${
    elsewhere.length > 0 && html`<hr>${menuGroupHtml('Move here from', elsewhere.map(otherTabHtml))}`
  }</div>`
}

const otherTabHtml = (tab: OtherTab) =>
  html`<button role="menuitem" data-bv-move="${tab.id}">${tabLabel(tab)}<small>${tab.where}</small></button>`
