import { AGENT_NAMES, type WakeableKind } from '../../../common/agent-kinds.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { agentStateText, changeOpen, currentChange } from '../../core/change/changes.ts'
import { closeLayer, isOpen, toggleLayer } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { redraw } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { drawRows } from '../../kit/markup/draw.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { focusEnd } from '../../kit/move-focus.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { allShots, shotGridHtml } from '../embeds/shots.ts'
import { higherLayers } from '../higher-layers.ts'
import { agentMark } from '../parts/comment-rows.ts'
import { agentDot, renderAgentsMenu, startAgentsMenu } from './agents-menu.ts'
import { renderThreadCard } from './cards/thread-card.ts'
import { type Recipients, recipients } from './sending/agents.ts'
import { agentBox, draftIn, dropSent, noteTyped } from './sending/drafts.ts'
import { agentItemsHtml } from './sending/recipient-items.ts'
import { type AgentSendAction, addressee, agentSendAction } from './sending/send-action.ts'
import { choice, inProgress } from './sending/state.ts'

const drawPane = () => redraw('pane')

const moreMenu = menuLayer('agentMoreMenu', 'atMore', drawPane, { about: () => pageState.openId })
const toMenu = menuLayer('agentToMenu', 'asendMore', drawPane, { about: () => pageState.openId })

const list = {
  change: pageState.openId,
  /** Whether it shows only pictures. */
  shots: false,
  /** Whether it was just opened and still has to scroll to new answers. */
  opened: false,
  /** Whether it is at its end, and stays there when something is added. */
  atEnd: true,
  top: 0,
}
const END = 8

/** Whether a change is open and the page has an engine that can reach agents. */
export function agentTabAvailable(): boolean {
  return changeOpen() && !exportedPage
}

/** Opens the Agent tab, and focuses the message field unless `focus` is false. */
export function openAgentTab(focus = true): void {
  if (!agentTabAvailable()) return
  if (!reviewState.agentTab) list.opened = true
  Object.assign(reviewState, { agentTab: true, homeFilter: null, issueSel: null })
  higherLayers.showPane()
  drawPane()
  if (focus) focusMessage()
}

const focusMessage = () => focusEnd('atext')

/** Runs the action of the button with the written message, or the alternative one. */
export async function sendAgentMessage(alt = false): Promise<void> {
  const box = agentBox()
  const text = draftIn(box).trim()
  const action = agentSendAction()
  const run = alt ? action.alt?.run : text && action.run
  if (!run || inProgress.boxes.has(box)) return
  closeLayer(toMenu)
  inProgress.boxes.add(box)
  const isSent = await run(text)
  inProgress.boxes.delete(box)
  if (isSent) {
    dropSent(box, text)
    list.atEnd = true
  }
  if (agentBox() !== box) return
  drawPane()
  if (isSent) focusMessage()
}

/** Renders the Agent tab with an empty list, which `drawAgentList` fills in. */
export function renderAgentTab(): Html {
  const who = recipients()
  const { agent, start } = addressee(who)
  const shots = allShots().length
  if (shots === 0) reviewState.agentShots = false
  const { agentShots } = reviewState
  const change = currentChange()
  const about = change?.pr?.title || change?.review?.title || change?.branch || 'this change'
  const title = agentShots
    ? `Screenshots · ${shots}`
    : pageState.selectedPath.length > 0
      ? `About the whole change · ${about}`
      : 'Conversation'
  const more = isOpen(moreMenu)
  return html`<div class="attop"><span class="cut" title="${about}">${title}</span><button id="atMore" class="ibtn" aria-label="More" aria-haspopup="menu" aria-expanded="${String(more)}">${icons.dots}</button>${
    more &&
    html`<div id="agentMoreMenu" class="menu" role="menu">${
      shots > 0 &&
      html`<button role="menuitemcheckbox" data-only-shots aria-checked="${String(agentShots)}">Screenshots only<span class="end">${agentShots && '✓ '}${shots}</span></button><hr>`
    }${renderAgentsMenu()}</div>`
  }</div><div id="atl" tabindex="0" role="group" aria-label="Conversation"></div>${!agentShots && messageBox(who, agent, start)}`
}

function messageBox(who: Recipients, agent: AgentSession | undefined, start: WakeableKind | undefined): Html {
  const action = agentSendAction(who)
  const box = agentBox()
  const placeholder = agent
    ? `Ask or steer ${agent.name} about this change…`
    : start
      ? `Tell ${AGENT_NAMES[start]} what to fix…`
      : 'Message the agent about this change…'
  return html`<div class="atbox"><textarea id="atext" class="field" rows="3" placeholder="${placeholder}" aria-label="Message">${'\n'}${draftIn(box)}</textarea><div class="cfoot">${pillHtml(who, agent, start, action)}<button id="asend" class="btn primary" data-tip="${action.tip}" disabled="${inProgress.boxes.has(box) && ''}">${action.label}${keysHtml('⌘↵')}</button></div><p class="hint cut" title="${action.hint}">${action.hint}</p></div>`
}

/** The recipient, with a menu of others. */
function pillHtml(
  who: Recipients,
  agent: AgentSession | undefined,
  start: WakeableKind | undefined,
  { alt }: AgentSendAction,
): Html {
  const open = isOpen(toMenu)
  const name = agent?.name ?? (start && AGENT_NAMES[start])
  const state = agent ? agentStateText(agent) : 'new conversation'
  const items = agentItemsHtml(who, agent?.key ?? (start ? `new:${start}` : ''))
  return html`<span class="to"><button id="asendMore" class="pill" aria-haspopup="menu" aria-expanded="${String(open)}">${
    name ? html`${agentMark(name)}<i class="dot ${agentDot(agent)}"></i>${name} · ${state}` : 'No agent'
  } <span class="chev down">›</span></button>${
    open &&
    html`<div id="agentToMenu" class="menu" role="menu">${items}${
      alt && html`<hr><button id="asendAlt" role="menuitem">${alt.label}${keysHtml('⌥⌘↵')}</button>`
    }</div>`
  }</span>`
}

function emptyHtml(who: Recipients): Html {
  const { agent, start } = addressee(who)
  const words = start
    ? `Tell ${AGENT_NAMES[start]} what to fix or check in this change. It starts a new conversation that picks it up.`
    : `Ask ${agent?.name ?? 'the agent'} anything about this change, or tell it what to do next.`
  return html`<div class="empty"><p>${words}</p><p class="note">What you ask about specific lines shows here too, with where it's from.</p></div>`
}

/** Updates the list of comments, and keeps its scroll position. */
export function drawAgentList(): void {
  const el = document.getElementById('atl')
  if (!el) return
  const isNew = !el.firstChild
  const { agentShots: shots } = reviewState
  const { openId: changeId } = pageState
  list.opened ||= list.change !== changeId || list.shots !== shots
  Object.assign(list, { change: changeId, shots })
  if (isNew) watchSize(el)
  drawRows(el, listRows())
  if (list.opened) {
    list.opened = false
    el.scrollTop = shots ? 0 : newsTop(el)
    noteScroll(el)
  } else {
    if (isNew) el.scrollTop = list.top
    followEnd(el)
  }
}

function followEnd(el: Element): void {
  if (list.atEnd && !list.shots) el.scrollTop = el.scrollHeight
}

let sizes: ResizeObserver | undefined

/** The message field below takes space from the list as it grows. */
function watchSize(el: Element): void {
  sizes ??= new ResizeObserver(([seen]) => followEnd(seen!.target))
  sizes.disconnect()
  sizes.observe(el)
}

/** Returns the scroll position of the first new answer, or else of the end. */
function newsTop(el: HTMLElement): number {
  const fresh = el.querySelector('.tcard.unseen')
  if (!fresh) return el.scrollHeight
  return el.scrollTop + fresh.getBoundingClientRect().top - el.getBoundingClientRect().top - END
}

function listRows(): { key: string; row: Html }[] {
  if (reviewState.agentShots) return [{ key: 'shots', row: shotGridHtml() }]
  const { comments } = pageState
  if (comments.length === 0) return [{ key: 'empty', row: emptyHtml(recipients()) }]
  return [...comments]
    .sort((a, b) => (a.createdAt < b.createdAt ? -1 : Number(a.createdAt > b.createdAt)))
    .map((comment) => ({ key: comment.id, row: renderThreadCard(comment, { loc: true }) }))
}

function noteScroll(el: HTMLElement): void {
  list.top = el.scrollTop
  list.atEnd = el.scrollHeight - el.clientHeight - el.scrollTop < END
}

export function startAgentTab(): void {
  startAgentsMenu(() => closeLayer(moreMenu))
  on('scroll', '#atl', noteScroll)
  on('input', '#atext', (field) => noteTyped(agentBox(), (field as HTMLTextAreaElement).value))
  on('click', '#commentChange', () => openAgentTab())
  on('click', '#asend', () => void sendAgentMessage())
  on('click', '#asendAlt', () => void sendAgentMessage(true))
  on('click', '#asendMore', () => toggleLayer(toMenu))
  on('click', '#atMore', () => toggleLayer(moreMenu))
  on('click', '#agentMoreMenu [data-only-shots]', () => {
    reviewState.agentShots = !reviewState.agentShots
    closeLayer(moreMenu)
  })
  on('click', '#agentToMenu [data-to]', ({ dataset }) => {
    choice().agentTabTo = dataset.to!
    closeLayer(toMenu)
    focusMessage()
  })
}
