import { groupBy } from '../../../../common/group-by.ts'
import type { Comment } from '../../../../common/records/comments.ts'
import { currentChange } from '../../../core/change/changes.ts'
import { layoutState, pageState } from '../../../core/state/state.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { stripAgentTags } from '../../../text/agent-tags.ts'
import { plainText } from '../../../text/inline.ts'
import { aroundNow } from '../../model/around.ts'
import { paneState } from '../../model/state.ts'
import {
  agentNameOf,
  isMessage,
  needsAnswer,
  type ThreadState,
  threadState,
  waitingWord,
} from '../../model/thread-state.ts'
import { commentRow, commentRowHtml, placeText } from '../../parts/comment-rows.ts'
import { foldHtml } from '../../parts/folds.ts'
import { agentTabAvailable } from '../../talk/agent-tab.ts'
import { renderThreadCard, threadFolded } from '../../talk/cards/thread-card.ts'
import { promptLinksHtml } from '../../talk/prompt.ts'
import { renderComposer } from '../../talk/sending/composer.ts'

const REPLIES_SHOWN = 3

/** Returns all comments except for messages to the agent, which have their own tab. */
export function listedComments(): Comment[] {
  return pageState.comments.filter((comment) => !isMessage(comment))
}

export function commentsSectionHtml(comments: readonly Comment[]): Html {
  const open = comments.filter((comment) => comment.status === 'open')
  // Questions of agents are stored as resolved, but are listed in "Needs you" until they are answered.
  const resolved = comments.filter((comment) => comment.status !== 'open' && !needsAnswer(comment))
  return html`${damageHtml()}${open.map(rowHtml)}${
    resolved.length > 0 &&
    foldHtml({ key: 'resolved', title: `Resolved · ${resolved.length}`, body: html`${resolved.map(rowHtml)}` })
  }${promptLinks()}${
    agentTabAvailable() &&
    html`<button id="commentChange" class="hrow">${icons.plus}<span>Comment on this change</span><span class="end">${keysHtml('⌘J')}</span></button>`
  }${changeComposer()}`
}

function damageHtml(): Html | false {
  const file = currentChange()?.damagedComments
  return !!file && html`<p class="empty">The comments can't be read, because ${file} is damaged.</p>`
}

/** Checks all comments, because the prompt also contains the messages to the agent. */
function promptLinks(): Html | false {
  return pageState.comments.some((comment) => comment.status === 'open') && promptLinksHtml()
}

function rowHtml(comment: Comment): Html {
  const around = aroundNow()
  const words = {
    threadState: (about: Comment) => threadState(about, around),
    agentNameOf: (about: Comment) => agentNameOf(about, around.agents),
    plain: (text: string) => plainText(stripAgentTags(text)),
    waiting: waitingWord(around),
  }
  return commentRowHtml(commentRow(comment, words))
}

function changeComposer(): Html | false {
  return layoutState.composing && !pageState.selectedId && renderComposer({ label: 'this change' })
}

/** Renders the comments without the rest of the overview, as full cards that are grouped by state. */
export function commentsOnlyHtml(comments: readonly Comment[]): Html {
  const { agentState } = pageState
  return html`${
    comments.length === 0 &&
    (damageHtml() ||
      html`<p class="empty">No comments yet · click a line number to ask Why, comment, or ask the agent</p>`)
  }${commentGroups(comments).map(groupHtml)}${promptLinks()}${agentState && html`<pre class="agentrun">${agentState.state}\n${agentState.tail}</pre>`}${changeComposer()}`
}

/** The group in which the comments of each state are listed. */
const GROUPS = {
  new: 'new',
  replied: 'replied',
  working: 'with',
  received: 'with',
  waiting: 'waiting',
  seen: 'done',
} as const satisfies Record<ThreadState, string>

type GroupKey = 'questions' | (typeof GROUPS)[ThreadState]

interface Group {
  key: GroupKey
  title: string
  comments: Comment[]
}

function commentGroups(comments: readonly Comment[]): Group[] {
  const around = aroundNow()
  const groups = groupBy(comments, (comment): GroupKey => {
    return needsAnswer(comment) ? 'questions' : GROUPS[threadState(comment, around)]
  })
  const names = new Set(groups.get('with')?.map((comment) => comment.delivered?.name))
  const titles: Record<GroupKey, string> = {
    questions: 'Questions for you',
    new: 'New replies',
    replied: 'Replied',
    with: `With ${names.size === 1 ? [...names][0] : 'agents'}`,
    waiting: around.saved ? 'Saved' : 'Waiting',
    done: 'Resolved',
  }
  return (Object.keys(titles) as GroupKey[]).flatMap((key) => {
    const comments = groups.get(key)
    return comments ? { key, title: titles[key], comments } : []
  })
}

function groupHtml({ key, title, comments }: Group): Html {
  const isNew = key === 'new'
  const shown = isNew && !paneState.homeAllNew ? comments.slice(0, REPLIES_SHOWN) : comments
  const hidden = comments.length - shown.length
  return foldHtml({
    key: `comments-${key}`,
    title: `${title} · ${comments.length}`,
    action: isNew && html`<button id="markAllSeen" class="link">Mark all seen</button>`,
    body: html`${shown.map(cardHtml)}${hidden > 0 && html`<button id="homeAllNew" class="more">+${hidden} more</button>`}`,
    open: key !== 'done',
  })
}

function cardHtml(comment: Comment): Html {
  const { file, line } = comment.target
  const place =
    file &&
    threadFolded(comment) &&
    html`<button class="loc" data-file="${file}" data-line="${line}">${placeText(comment.target, true)}</button>`
  return html`${place}${renderThreadCard(comment, { loc: true })}`
}
