import { assertNever } from '../../../common/assert-never.ts'
import type { Comment } from '../../../common/records/comments.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { agentLogo } from '../../kit/pieces/agents.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { capitalize, clock, fileName } from '../../kit/pieces/text.ts'
import type { ThreadState } from '../model/thread-state.ts'

/** Marks a comment that the agent gets before others. */
export function firstMarkHtml(): Html {
  return html`<span class="first" title="Goes to the agent before other comments">first</span>`
}

export function agentMark(name: string): Html {
  return html`<span class="amark">${agentLogo(name) ?? icons.message}</span>`
}

export interface CommentRow {
  id: string
  text: string
  word: string
  /** The CSS class of its dot. */
  dot: string
  place: string
  /** Empty if there is none. */
  agent: string
  time: string
  mine: boolean
  unseen: boolean
  first: boolean
}

export function commentRowHtml({ id, text, word, dot, place, agent, time, mine, unseen, first }: CommentRow): Html {
  return html`<button class="hrow crow${mine && ' mine'}${unseen && ' unseen'}" data-open-thread="${id}"><i class="dot ${dot}"></i><span class="text cut">${text}</span><span class="word">${first && firstMarkHtml()}${word}</span><small class="cut">${place}${agent && html` · ${agentMark(agent)}${agent}`} · ${time}</small></button>`
}

/** Functions and settings that describe comments in the rows. */
export interface CommentWords {
  threadState(comment: Comment): ThreadState
  agentNameOf(comment: Comment): string
  /** Removes Markdown, and the tags that agents add to their texts. */
  plain(text: string): string
  /** Describes comments that no agent has received; see `waitingWord`. */
  waiting: string
}

export function commentRow(comment: Comment, words: CommentWords): CommentRow {
  const { id, target, turns = [], delivered } = comment
  const last = turns.at(-1)
  const answered = last?.by === 'agent'
  const [dot, word] = stateWord(words.threadState(comment), delivered?.name, words.waiting)
  return {
    id,
    text: words.plain((answered && last.text) || comment.text),
    word,
    dot,
    place: placeText(target),
    agent: answered ? last.name || words.agentNameOf(comment) : (delivered?.name ?? ''),
    time: clock(last?.at ?? comment.createdAt),
    mine: !answered,
    unseen: comment.unseen === true,
    first: comment.urgent === true && awaitsAgent(comment),
  }
}

function stateWord(state: ThreadState, agent: string | undefined, waiting: string): [dot: string, word: string] {
  switch (state) {
    case 'new':
      return ['new', 'New reply']
    case 'replied':
      return ['', 'Replied']
    case 'working':
      return ['work', `${agent ?? 'Agent'} working`]
    case 'received':
      return ['', `With ${agent ?? 'the agent'}`]
    case 'waiting':
      return ['wait', capitalize(waiting)]
    case 'seen':
      return ['done', 'Resolved']
    default:
      return assertNever(state)
  }
}

/** Whether no agent has replied since the user's last message. */
export function awaitsAgent({ status, source, turns = [], createdAt }: Comment): boolean {
  if (status !== 'open' || source?.kind === 'share') return false
  const written = turns.findLast((turn) => turn.by === 'you')?.at ?? createdAt
  return !turns.some((turn) => turn.by === 'agent' && turn.at >= written)
}

/** For example "orders.ts:12", or "orders.ts:12–14" with `end`. */
export function placeText({ file, line, endLine }: Comment['target'], end = false): string {
  if (!file) return 'This change'
  const lines = end && endLine ? `${line}–${endLine}` : line
  return `${fileName(file)}${line ? `:${lines}` : ''}`
}
