import type { Comment, CommentTurn } from '../../../../common/records/comments.ts'
import type { CommentWalkEntry } from '../../../../common/records/walkthrough.ts'
import { isOpen } from '../../../core/layers/layers.ts'
import { menuLayer } from '../../../core/layers/menu-layer.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { commentById, exportedPage, pageState } from '../../../core/state/state.ts'
import { tourState, walkKey, walkthroughCache } from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { clock, fileName, plural } from '../../../kit/pieces/text.ts'
import { plainText } from '../../../text/inline.ts'
import { walkState } from '../walking/state.ts'
import { drawPane } from '../walking/walk-loader.ts'
import { answerOrdinal } from '../walking/walk-words.ts'

const WALKS_SHOWN = 8
const TEXT_LENGTH = 48

/** Switches between the walkthroughs of the change. */
export const switchMenu = menuLayer('walkMenu', 'tourSwitch', drawPane, { cascade: true, about: () => walkKey() })

const listNow = () => walkState.commentWalkLists.get(pageState.openId ?? '') ?? []

export const hasCommentWalks = () => listNow().length > 0

/** Returns the comment and the answer that the open walkthrough is about. */
export function walkedAnswer(): { comment?: Comment; turn?: CommentTurn } {
  const { sub } = tourState.tour ?? {}
  const comment = commentById(sub?.id)
  return { comment, turn: comment?.turns?.find(({ by, at }) => by === 'agent' && at === sub?.at) }
}

/** Renders a link to the walkthrough of an answer that changed files. */
export function commentWalkLinkHtml({ id }: Comment, { by, at, span, changes = [] }: CommentTurn): Html {
  if (exportedPage || by !== 'agent' || !span || changes.length === 0) return html``
  const known = listNow().find((walk) => walk.id === id && walk.at === at)
  const label = known ? `Walkthrough · ${plural(known.steps, 'step')} ›` : 'Walk through ›'
  return html`<button class="tlink" data-cwalk="${id}" data-at="${at}" data-tip="${aidsState.storyOff && 'Needs AI summaries'}">${label}</button>`
}

export function renderCommentWalkScope(): Html {
  const { comment } = walkedAnswer()
  const text = comment ? plainText(comment.text) : ''
  const words = text ? `“${text}”` : 'One answer’s changes'
  const subject =
    listNow().length > 1 ? switchHtml(words, text) : html`<span class="cut" data-tip="${text}">${words}</span>`
  return html`<div class="wscope"><span>Your comment</span>${subject}<button id="subWhole" class="tlink">Whole change ›</button></div>`
}

/** Renders the menu for the walkthrough of the whole change. Returns undefined if there are no others. */
export function walkSwitchHtml(): Html | undefined {
  return hasCommentWalks() ? html`<div class="wscope">${switchHtml('Whole change', '')}</div>` : undefined
}

function switchHtml(words: string, text: string): Html {
  const tip = text || 'Switch walkthrough'
  return html`<button id="tourSwitch" class="wswitch" aria-haspopup="menu" aria-expanded="${String(isOpen(switchMenu))}" data-tip="${tip}" data-key="⇧W"><span class="cut">${words}</span> <span class="chev down">›</span></button>${
    isOpen(switchMenu) && menuHtml()
  }`
}

function menuHtml(): Html {
  const { sub } = tourState.tour!
  const steps = walkthroughCache.get(pageState.openId!)?.walkthrough?.steps.length
  return html`<div id="walkMenu" class="menu" role="menu"><button role="menuitemradio" aria-checked="${String(!sub)}" data-switch>${
    !sub && '✓ '
  }Whole change${steps && html`<span class="end">${plural(steps, 'step')}</span>`}</button><hr>${listNow().slice(0, WALKS_SHOWN).map(itemHtml)}</div>`
}

function itemHtml(walk: CommentWalkEntry): Html {
  const { id, at, text, agent, steps } = walk
  const { sub } = tourState.tour!
  const isCurrent = sub?.id === id && sub.at === at
  const plain = plainText(text)
  const words = plain.length > TEXT_LENGTH ? `${plain.slice(0, TEXT_LENGTH)}…` : plain
  return html`<button role="menuitemradio" aria-checked="${String(isCurrent)}" data-switch="${id}" data-at="${at}"><span class="cut">${isCurrent && '✓ '}${placeOf(walk)}${ordinalOf(walk)} · “${words}”</span><small>${agent} · ${clock(at)} · ${plural(steps, 'step')}</small></button>`
}

function placeOf(walk: CommentWalkEntry): string {
  const { file, line } = commentById(walk.id)?.target ?? walk
  return file ? fileName(file) + (line ? `:${line}` : '') : 'the change'
}

/** Distinguishes several answers to a comment that contain edits. */
function ordinalOf({ id, at }: CommentWalkEntry): string {
  const turns = commentById(id)?.turns ?? []
  const edits = turns.filter(({ by, span }) => by === 'agent' && span)
  return answerOrdinal(edits.findIndex((turn) => turn.at === at) + 1)
}
