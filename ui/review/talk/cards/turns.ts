import type { ChangedFile, Comment, CommentTurn, ProgressLine } from '../../../../common/records/comments.ts'
import { shortPath } from '../../../core/change/change-words.ts'
import { storyFile } from '../../../core/change/open-story.ts'
import { viewedState } from '../../../core/viewed.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { clock, fileName, lineCounts, plural } from '../../../kit/pieces/text.ts'
import { stripAgentTags } from '../../../text/agent-tags.ts'
import { plainText } from '../../../text/inline.ts'
import { renderMarkdown } from '../../embeds/agent-text.ts'
import { turnShotsHtml } from '../../embeds/shots.ts'
import { higherLayers } from '../../higher-layers.ts'
import { aroundNow, redrawAt } from '../../model/around.ts'
import { agentNameOf, deliveryLine } from '../../model/thread-state.ts'
import { agentMark } from '../../parts/comment-rows.ts'
import { routeHtml } from '../../parts/routes.ts'
import { inProgress, openParts } from '../sending/state.ts'

const MOST_CHIPS = 6
const LATEST_LINES = 3

/** Spins while an agent is working. */
export const WORKING_ARC = html`<i class="arc" aria-hidden="true"></i>`

interface TurnLook {
  /** Whether it is newer than the user's last look at the comment. */
  fresh?: boolean
  /** Whether to show at most three lines. */
  clamp?: boolean
  /** Lists the changed files after this label. Without a label, they are collapsed. */
  changesLabel?: string
  /** Whether to show a button to reply. */
  reply?: boolean
  /** Leaves out the buttons, because they are shown elsewhere. */
  bare?: boolean
}

/** Renders a reply with its pictures and the files that it changed. */
export function renderTurn(comment: Comment, turn: CommentTurn, look: TurnLook = {}): Html {
  const { by, at, text, kind, images, changes = [] } = turn
  const own = stripAgentTags(text).trim()
  const body = html`<div class="said${look.clamp && ' clamp'}">${
    own ? renderMarkdown(text, images) : kind === 'resolve' && 'Resolved without a note.'
  }</div>${turnShotsHtml(comment, turn)}`
  if (by === 'you') return yourTurnHtml(at, body, look.fresh)
  const name = turn.name ?? agentNameOf(comment, aroundNow().agents)
  const lacksImage = !images?.length && /\bscreenshot/i.test(text)
  const key = `${comment.id}|${at}`
  return html`<div class="turn agent${look.fresh && ' fresh'}"><p class="who">${agentMark(name)}<b>${name}</b> <time>${clock(at)}</time>${
    kind === 'resolve' && html` · ✓ resolved`
  }${
    !look.bare &&
    html`<span class="acts">${look.reply && html`<button class="tlink" data-reply="${comment.id}">Reply</button>`}${own && copyButton(key)}</span>`
  }</p>${body}${lacksImage && html`<p class="note">No image attached</p>`}${
    look.changesLabel === undefined ? changesBlock(comment, turn) : changedChipsHtml(changes, look.changesLabel)
  }</div>`
}

/** `key` is the comment's id, `|` and the time of the reply. */
export function copyButton(key: string): Html {
  return html`<button class="tlink" data-tcopy="${key}">Copy</button>`
}

export function moreButton(id: string): Html {
  return html`<button class="ibtn" data-cmenu="${id}" aria-label="More" aria-expanded="false">${icons.dots}</button>`
}

/** Renders a message of the user. `first` is shown next to the time. */
export function yourTurnHtml(at: string, body: Html, fresh = false, first?: Html): Html {
  return html`<div class="turn you${fresh && ' fresh'}"><p class="who"><b>You</b> <time>${clock(at)}</time>${first}</p>${body}</div>`
}

function changedChipsHtml(changes: readonly ChangedFile[], label: string): Html {
  if (changes.length === 0) return html``
  const more = changes.length - MOST_CHIPS
  return html`<p class="chgs">${label} ${changes
    .slice(0, MOST_CHIPS)
    .map(
      ({ file, ...counts }) =>
        html`<button class="chip" data-cfile="${file}" title="${file}">${fileName(file)} ${lineCounts(counts)}</button>`,
    )}${more > 0 && html`<span>+${more} more</span>`}</p>`
}

/** The files that an answer changed, collapsed, with a link to a walkthrough of them. */
function changesBlock(comment: Comment, turn: CommentTurn): Html {
  const { changes = [], at } = turn
  if (changes.length === 0) return html``
  const key = `${comment.id}|${at}`
  const open = openParts.changeLists.has(key)
  const stops = changes.map(({ file, added, removed }) => ({
    path: file,
    name: shortPath(file),
    kind: lineCounts({ added, removed }),
    second: plainText(storyFile(file)?.change ?? ''),
    done: viewedState(file) === 'viewed',
    open: 'diff' as const,
  }))
  return html`<p class="chgs"><button class="tlink" data-chgopen="${key}" aria-expanded="${String(open)}">Changed ${plural(changes.length, 'file')} <span class="chev">›</span></button>${higherLayers.commentWalkLinkHtml(comment, turn)}</p>${open && routeHtml(stops)}`
}

/**
 * Renders what an agent wrote while working: the latest lines, or all of them if the user has opened them. `after` is
 * the time of the previous reply, which identifies the lines while more are added.
 */
export function progressHtml(
  comment: Comment,
  lines: readonly ProgressLine[],
  { after, folded }: { after: string; folded: boolean },
): Html {
  if (lines.length === 0) return html``
  const key = `${comment.id}|${after}`
  const open = openParts.progress.has(key)
  if (folded && !open) {
    const name = agentNameOf(comment, aroundNow().agents)
    return html`<button class="tmore" data-progress="${key}">${name} worked through ${plural(lines.length, 'step')}</button>`
  }
  const shown = open ? lines : lines.slice(-LATEST_LINES)
  const hidden = lines.length - shown.length
  return html`<div class="progress">${
    hidden > 0 && html`<button class="tmore" data-progress="${key}">${hidden} earlier</button>`
  }${shown.map(({ at, text }) => html`<div class="pline"><time>${clock(at)}</time>${renderMarkdown(text)}</div>`)}</div>`
}

/** Shows how the delivery of the user's last message is going, until the agent has answered. */
export function deliveryHtml(comment: Comment): Html {
  const around = aroundNow()
  const line = deliveryLine(comment, around)
  if (!line) return html``
  const { text, working, due, sendTo } = line
  if (due) redrawAt(due)
  const sending = sendTo?.key === inProgress.sendingTo
  return html`<p class="dline${working && ' work'}${sendTo && ' held'}" role="status">${(working || due) && html`<i class="dot work"></i>`}${text}${
    sendTo &&
    html`<button class="link" data-send-now="${sendTo.key}" disabled="${inProgress.sendingTo !== '' && ''}">${sending ? 'Sending…' : around.held ? 'Send again' : 'Send now'}</button>${
      around.held &&
      html`<button class="link" data-copy-prompt title="Copy your open comments, to paste into the agent yourself">Copy</button>`
    }`
  }</p>`
}
