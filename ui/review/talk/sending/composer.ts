import { AGENT_NAMES } from '../../../../common/agent-kinds.ts'
import { followLines, type Moves } from '../../../core/change/lines-now.ts'
import { isOpen, toggleLayer } from '../../../core/layers/layers.ts'
import { menuLayer } from '../../../core/layers/menu-layer.ts'
import { redraw, redrawPane } from '../../../core/state/redraw.ts'
import { layoutState, pageState } from '../../../core/state/state.ts'
import { on } from '../../../kit/events.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { fileName } from '../../../kit/pieces/text.ts'
import { focusComposer, scrollIntoPane } from '../../model/scroll.ts'
import { selectedNode } from '../../model/selection.ts'
import { agentByKey, composerHint, newKind, type Recipients, recipients, sendToNow } from './agents.ts'
import { composerBox, draftIn, moveDrafts, noteTyped } from './drafts.ts'
import { addComment, closeComposer } from './messages.ts'
import { agentItemsHtml } from './recipient-items.ts'
import { choice, inProgress } from './state.ts'

const toMenu = menuLayer('toMenu', 'toBtn', redrawPane, { about: composerBox })

/** Whether the menu of recipients below the composer is open. */
export const choosingAgent = () => isOpen(toMenu)

export const composerShown = () => document.getElementById('composer') !== null

/** Without a label, the composer is only shown while the user is writing a comment. */
export function renderComposer({ label }: { label?: string } = {}): Html {
  if (label === undefined && !layoutState.composing && !pageState.target) return html``
  const who = recipients()
  const to = sendToNow(choice().sendTo, who)
  const start = newKind(to, who)
  const name = agentByKey(to, who)?.name ?? (start && AGENT_NAMES[start]) ?? 'the agent'
  const hint = composerHint(to, who)
  const box = composerBox()
  return html`<div class="composer" id="composer"><p class="about">Ask ${name} about ${placeHtml(label)}</p><textarea id="ctext" class="field" rows="3" placeholder="Ask a question, or say what to change" aria-label="Your comment">${'\n'}${draftIn(box)}</textarea><div class="cfoot">${
    (who.agents.length > 1 || canStart(who)) && recipientHtml(to, who)
  }<span class="acts"><button id="cancelComposer" class="link">Esc</button><button id="csendFirst" class="ibtn" aria-label="Do this first" data-tip="Do this first: the agent handles it at its next step, before going on with what it's doing" data-key="⇧⌘↵">${icons.first}</button><button id="csend" class="btn primary" disabled="${inProgress.boxes.has(box) && ''}">Send${keysHtml('⌘↵')}</button></span></div><p class="hint cut" title="${hint}">${hint}</p></div>`
}

function placeHtml(label: string | undefined): Html {
  const { target } = pageState
  if (!target?.file) return html`${selectedNode()?.label ?? label ?? 'this change'}`
  const { file, line, endLine } = target
  return html`<code>${fileName(file)}${line && `:${line}`}</code>${endLine && `–${endLine}`}`
}

const canStart = ({ review, kinds }: Recipients) => review && kinds.length > 0

function recipientHtml(to: string, who: Recipients): Html {
  const start = newKind(to, who)
  const name = agentByKey(to, who)?.name ?? (start ? `New ${AGENT_NAMES[start]} conversation` : 'any agent')
  const open = isOpen(toMenu)
  const kinds = who.review ? who.kinds : []
  return html`<span class="to"><button id="toBtn" class="link" aria-haspopup="menu" aria-expanded="${String(open)}">to: ${name} <span class="chev down">›</span></button>${
    open &&
    html`<div id="toMenu" class="menu" role="menu">${agentItemsHtml({ ...who, kinds }, to, { ids: true })}</div>`
  }</span>`
}

/** Closes the composer, but keeps its text. */
export function cancelComposer(): void {
  closeComposer()
  redrawPane()
}

/** Keeps unsent texts at their lines after an edit. */
function followTexts(moves: Moves): void {
  const from = composerBox()
  // Don't move a comment that is being sent, because it is looked up under its old place when the request is done.
  if (pageState.target && !inProgress.boxes.has(from)) pageState.target = moves.place(pageState.target)
  moveDrafts(moves, { from, to: composerBox() }, inProgress.boxes)
}

export function startComposer(): void {
  followLines(followTexts)
  on('input', '#ctext', (field) => {
    noteTyped(composerBox(), (field as HTMLTextAreaElement).value)
    // Keep the buttons visible while the text grows.
    scrollIntoPane(field.closest('.composer')!)
  })
  on('click', '#openComposer', () => {
    layoutState.composing = true
    redraw('pane')
    focusComposer()
  })
  on('click', '#cancelComposer', cancelComposer)
  on('click', '#csend', () => void addComment(false))
  on('click', '#csendFirst', () => void addComment(true))
  on('click', '#toBtn', () => toggleLayer(toMenu))
  on('click', '#toMenu [data-to]', ({ dataset }) => {
    choice().sendTo = dataset.to!
    toggleLayer(toMenu)
    focusComposer()
  })
}
