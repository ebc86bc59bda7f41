import { isAsk } from '../../../../common/is-ask.ts'
import { lastAgentTurn } from '../../../../common/last-agent-turn.ts'
import type { Comment, CommentSource, CommentTurn } from '../../../../common/records/comments.ts'
import { exportedPage } from '../../../core/state/state.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { stripAgentTags } from '../../../text/agent-tags.ts'
import { plainText } from '../../../text/inline.ts'
import { shownPart } from '../../../text/long-lines.ts'
import { renderMarkdown } from '../../embeds/agent-text.ts'
import { ownMessageImages, turnShotsHtml } from '../../embeds/shots.ts'
import { aroundNow } from '../../model/around.ts'
import {
  type Around,
  agentNameOf,
  isMessage,
  needsAnswer,
  threadState,
  threadStatusText,
  threadTimeline,
} from '../../model/thread-state.ts'
import { awaitsAgent, firstMarkHtml, placeText } from '../../parts/comment-rows.ts'
import { draftIn, replyBox } from '../sending/drafts.ts'
import { inProgress, openParts, threadsState } from '../sending/state.ts'
import { renderQuestionCard } from './question-card.ts'
import { copyButton, deliveryHtml, moreButton, progressHtml, renderTurn, WORKING_ARC, yourTurnHtml } from './turns.ts'

/** Up to `ALL_TURNS` replies are all shown, otherwise only the last `LAST_TURNS`. */
const ALL_TURNS = 3
const LAST_TURNS = 2
const LONG_TEXT = 200

/** Options that depend on where the card is shown. */
export interface CardLook {
  /** The commented code has changed, so the card shows the old code. */
  outdated?: boolean
  /** Shows the comment's place as a button that leads there. */
  loc?: boolean
}

const isShare = ({ source }: Comment) => source?.kind === 'share'

/** Whether a comment is shown as a single line, because it is done and the user hasn't opened it. */
export function threadFolded(comment: Comment): boolean {
  const { id, status, unseen } = comment
  const isDone = status !== 'open' && !isShare(comment) && !needsAnswer(comment)
  return isDone && !unseen && !openParts.threads.has(id) && threadsState.replying !== id
}

/** Renders a comment with its replies. */
export function renderThreadCard(comment: Comment, look: CardLook = {}): Html {
  if (threadFolded(comment)) return foldedHtml(comment)
  const around = aroundNow()
  const { id, unseen, seenAt = '', status, turns } = comment
  const isNew = ({ at, by }: CommentTurn) => unseen === true && by === 'agent' && at > seenAt
  const card = { comment, around, look, isNew, menu: menuHtml(comment) }
  const asking = needsAnswer(comment)
  const body =
    isAsk(comment) && turns?.[0]
      ? renderQuestionCard({ comment, around, places: placesHtml(comment, look), isNew, menu: card.menu })
      : isMessage(comment) || isShare(comment)
        ? messageHtml(card)
        : commentHtml(card)
  return html`<article class="tcard${isAsk(comment) && ' ask'}${unseen && ' unseen'}${status !== 'open' && ' done'}${asking && ' asking'}" data-cid="${id}" tabindex="0" aria-label="Conversation">${body}</article>`
}

function foldedHtml(comment: Comment): Html {
  const { id, target, text, turns } = comment
  const last = lastAgentTurn(comment)
  const said = plainText(stripAgentTags(last?.text || text))
  const files = last?.changes?.length ?? 0
  const ask = isAsk(comment) ? comment.source : undefined
  const isPutAway = ask?.dismissed && !ask.answered && !turns?.some(({ by }) => by === 'you')
  const word = isPutAway ? 'Dismissed' : ask ? 'Answered' : 'Resolved'
  const parts = [word, target.file && placeText(target, true), said].filter(Boolean).join(' · ')
  return html`<button class="tline" data-thread="${id}" aria-expanded="false"><span class="mark">${isPutAway ? '–' : '✓'}</span><span class="cut">${parts}</span>${
    files > 0 && html`<span class="n">${plural(files, 'file')}</span>`
  }</button>`
}

/** The comment's place and origin, for cards without a header. */
function placesHtml(comment: Comment, { loc, outdated }: CardLook): Html {
  const { target, source } = comment
  return html`${loc && target.file && placeButton(comment)}${source?.kind === 'explain' && html`<span>from Explain</span>`}${
    !loc && outdated && target.line && html`<code>:${target.line}</code>`
  }`
}

function placeButton({ target }: Comment): Html {
  return html`<button class="loc" data-file="${target.file}" data-line="${target.line}" title="${target.file}">${placeText(target, true)}</button>`
}

interface Card {
  comment: Comment
  around: Around
  look: CardLook
  isNew(turn: CommentTurn): boolean
  /** Replaces the usual actions. */
  menu?: Html
}

/** Renders a message about the whole change, or something that an agent has shared without being asked. */
function messageHtml(card: Card): Html {
  const { comment, around, look } = card
  const { turns = [], progress = [], text, images, createdAt } = comment
  const share = isShare(comment)
  const reply = replyHtml(comment, around)
  const short = turns.length === 0 && progress.length === 0 && !reply
  const extra = html`${placesHtml(comment, look)}${first(comment)}`
  const said = html`<div class="said">${renderMarkdown(text, images)}</div>${turnShotsHtml(comment, ownMessageImages(comment))}`
  return html`${!share && yourTurnHtml(createdAt, said, false, extra)}${turnsHtml(card)}${deliveryHtml(comment)}${reply}<div class="tbar${short && ' short'}">${
    !share && statusHtml(comment, around)
  }<span class="acts">${actionsHtml(card)}</span></div>`
}

const ORIGINS: Record<CommentSource['kind'], string | null> = {
  explain: 'from Explain',
  page: 'page note',
  message: null,
  risk: null,
  share: null,
  ask: null,
}

function commentHtml(card: Card): Html {
  const { comment, around, look } = card
  const { target, source, text, images, createdAt } = comment
  const place = target.file
    ? placeText(target, true)
    : target.label || (source?.kind === 'page' ? 'Page' : 'This change')
  const origin = source && ORIGINS[source.kind]
  const said = html`<div class="said">${renderMarkdown(text, images)}</div>${turnShotsHtml(comment, ownMessageImages(comment))}${
    look.outdated && target.code && html`<pre class="oldcode">${shownPart(target.code, (code) => html`${code}`)}</pre>`
  }`
  return html`<div class="chead">${look.loc && target.file ? placeButton(comment) : html`<span class="place cut">${place}</span>`}${
    origin && html`<span>${origin}</span>`
  }${statusHtml(comment, around)}</div>${yourTurnHtml(createdAt, said, false, first(comment))}${turnsHtml(card)}${deliveryHtml(comment)}${
    replyHtml(comment, around) ??
    html`<footer><button class="tlink" data-reply="${comment.id}" data-tip="Reply" data-key="r">Reply in thread</button><span class="acts">${actionsHtml(card)}</span></footer>`
  }`
}

function first(comment: Comment): Html {
  return html`${comment.urgent && awaitsAgent(comment) && firstMarkHtml()}`
}

function statusHtml(comment: Comment, around: Around): Html {
  const state = threadState(comment, around)
  return html`<span class="tstate ${state}" title="${threadTimeline(comment, around)}">${
    state === 'working' && WORKING_ARC
  }${threadStatusText(comment, around)}</span>`
}

/** Renders the replies, and between them what the agent wrote while working. */
function turnsHtml({ comment, look: _, isNew }: Card): Html {
  const { id, turns = [], progress = [], status, source } = comment
  const hidden = turns.length > ALL_TURNS && !openParts.turns.has(id) ? turns.length - LAST_TURNS : 0
  const shown = turns.slice(hidden)
  const reply = !isMessage(comment) && source?.kind !== 'share'
  let after = ''
  const parts = shown.map((turn, at) => {
    const lines = progress.filter((line) => line.at > after && line.at <= turn.at)
    const run = at === 0 && hidden > 0 ? undefined : progressHtml(comment, lines, { after, folded: true })
    after = turn.at
    return html`${run}${renderTurn(comment, turn, { fresh: isNew(turn), reply, bare: at === shown.length - 1 })}`
  })
  const rest = progress.filter((line) => line.at > after)
  return html`${
    hidden > 0 && html`<button class="tmore" data-turns="${id}">${hidden} earlier</button>`
  }${parts}${progressHtml(comment, rest, { after, folded: status !== 'open' })}`
}

function replyHtml(comment: Comment, { agents }: Around): Html | undefined {
  const { id, status, delivered } = comment
  if (threadsState.replying !== id) return undefined
  const name = lastAgentTurn(comment) || delivered ? agentNameOf(comment, agents) : 'the agent'
  const box = replyBox(id)
  return html`<div class="reply"><textarea id="rtext" class="field" rows="3" placeholder="Reply to ${name}" aria-label="Your reply">${'\n'}${draftIn(box)}</textarea><div class="cfoot"><span class="hint">Goes back to ${name}${status === 'resolved' && ' and reopens it'}</span><button id="rcancel" class="link">Esc</button><button id="rsend" class="btn primary" disabled="${inProgress.boxes.has(box) && ''}">Reply${keysHtml('⌘↵')}</button></div></div>`
}

function actionsHtml({ comment, around, menu }: Card): Html {
  if (menu) return menu
  const { id, turns = [], text, status, unseen, urgent } = comment
  const last = turns.at(-1)
  const done = status !== 'open'
  const canFold = done && !isShare(comment) && !unseen && threadsState.replying !== id
  const name = agentNameOf(comment, around.agents)
  const tip = urgent
    ? 'Send it in turn with the other comments'
    : `${name} gets it before other comments, at its next step`
  return html`${last?.by === 'agent' && stripAgentTags(last.text).trim() && copyButton(`${id}|${last.at}`)}${
    canFold &&
    (turns.length > 0 || text.length > LONG_TEXT) &&
    html`<button class="tlink" data-thread="${id}">Collapse</button>`
  }${
    !exportedPage &&
    awaitsAgent(comment) &&
    html`<button class="tlink" data-urgent="${id}" aria-pressed="${String(urgent === true)}" data-tip="${tip}">${urgent ? 'Don’t send first' : 'Send first'}</button>`
  }<button class="tlink" data-status="${id}" data-to="${done ? 'open' : 'resolved'}" data-tip="${done ? 'Reopen' : 'Resolve'}" data-key="e">${done ? 'Reopen' : 'Resolve'}</button>${moreButton(id)}`
}

/** The ⋯ menu of a card, which replaces its actions. */
function menuHtml({ id }: Comment): Html | undefined {
  const { cardMenu, confirmDelete } = threadsState
  if (cardMenu !== id) return undefined
  const entries = confirmDelete
    ? html`<span>Delete this comment?</span><button class="tlink danger" data-cdel="${id}">Delete</button><button class="tlink" data-cmenu="">Cancel</button>`
    : html`<button class="tlink" data-ccopy="${id}">Copy</button><button class="tlink" data-cdelask="${id}">Delete…</button>`
  return html`<span id="cardMenu" class="acts">${entries}</span>`
}

/** Returns a comment and its replies as text, separated by blank lines. */
export function threadText({ text, turns = [] }: Comment): string {
  const said = turns.map(
    ({ by, name, text }) => `${by === 'you' ? 'You' : (name ?? 'Agent')}: ${stripAgentTags(text).trim()}`,
  )
  return [text, ...said].join('\n\n')
}
