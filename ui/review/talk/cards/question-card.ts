import type { Ask } from '../../../../common/is-ask.ts'
import type { AskSource, CommentTurn, Question } from '../../../../common/records/comments.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { clock } from '../../../kit/pieces/text.ts'
import { inlineMarkdown, renderMarkdown } from '../../embeds/agent-text.ts'
import { turnShotsHtml } from '../../embeds/shots.ts'
import { type Around, agentNameOf, needsAnswer, threadState, threadTimeline } from '../../model/thread-state.ts'
import { agentMark } from '../../parts/comment-rows.ts'
import { questionAnswers, readAnswer, singleChoiceQuestion } from '../sending/answers.ts'
import { begunAnswers, inProgress } from '../sending/state.ts'
import { moreButton, renderTurn } from './turns.ts'

interface QuestionCard {
  comment: Ask
  around: Around
  places: Html
  isNew(turn: CommentTurn): boolean
  menu?: Html
}

/**
 * Where else a question can be answered, by the way in which it was asked, and whether the agent waits for the answer.
 */
const WAYS: Record<AskSource['via'], { place: string; waits: boolean }> = {
  codex: { place: 'in Codex', waits: false },
  claude: { place: 'in the terminal', waits: true },
  cli: { place: 'elsewhere', waits: false },
}

/** A newer version may have stored a way that this one doesn't know. */
const wayOf = ({ via }: Pick<AskSource, 'via'>) => WAYS[via] ?? WAYS.cli

export function renderQuestionCard({ comment, around, places, isNew, menu }: QuestionCard): Html {
  const { id, source, turns = [] } = comment
  const [asked, ...later] = turns as [CommentTurn, ...CommentTurn[]]
  const name = asked.name ?? agentNameOf(comment, around.agents)
  const waits = needsAnswer(comment)
  const own = source.answered ? undefined : later.find(({ by }) => by === 'you')
  const isWaited = own !== undefined && wayOf(source).waits && !comment.delivered
  const questions = source.questions.map((question, at) => {
    const answer = own && (source.answers?.[at] ?? (at === 0 && !source.answers ? own.text : ''))
    const body = waits ? optionsHtml(id, question, at, name) : answer && answerHtml(question, answer)
    const { header, text } = question
    return html`<div class="question">${header && source.questions.length > 1 && html`<h4>${header}</h4>`}${renderMarkdown(text)}${body}</div>`
  })
  return html`<p class="who">${agentMark(name)}<b>${name}</b> asks ${places}<time>${clock(asked.at)}</time>${statusHtml(comment, around, own !== undefined)}${
    !waits && !menu && html`<span class="acts">${moreButton(id)}</span>`
  }</p>${questions}${turnShotsHtml(comment, asked)}${noteHtml(source)}${!own && source.dismissed && !source.answered && backHtml(id, source)}${later
    .filter((turn) => turn !== own)
    .map((turn) => renderTurn(comment, turn, { fresh: isNew(turn) }))}${
    waits
      ? footHtml(comment, name)
      : (menu || isWaited) && html`<footer>${isWaited && hintHtml(source, name)}${menu}</footer>`
  }`
}

function statusHtml(comment: Ask, around: Around, isAnswered: boolean): Html | false {
  const { source, delivered } = comment
  if (needsAnswer(comment)) return html`<span class="tstate need"><i class="dot need"></i>Needs your answer</span>`
  if (source.answered) return html`<span class="tstate">Answered ${wayOf(source).place}</span>`
  if (!isAnswered) return false
  const where = delivered ? `delivered ${clock(delivered.at)}` : 'waiting'
  return html`<span class="tstate ${threadState(comment, around)}" title="${threadTimeline(comment, around)}">Answered · ${where}</span>`
}

function optionsHtml(id: string, { options, multi }: Question, at: number, name: string): Html {
  const { picked, typed } = begunAnswers(id)
  const own = typed[at]
  const isPicked = (label: string) => (picked[at] ?? []).includes(label) && (multi === true || own === undefined)
  const role = multi ? 'checkbox' : 'radio'
  // The number keys select only options of the first question.
  const hasKeys = at === 0
  return html`<div class="options" role="${multi ? 'group' : 'radiogroup'}">${options.map(
    ({ label, description }, option) =>
      html`<button role="${role}" class="option" aria-checked="${String(isPicked(label))}" data-option="${id}|${at}|${option}">${
        multi
          ? html`<i class="check">${isPicked(label) && '✓'}</i>`
          : hasKeys && option < 9 && keysHtml(String(option + 1))
      }<span><b>${inlineMarkdown(label)}</b>${description && html`<small>${inlineMarkdown(description)}</small>`}</span></button>`,
  )}<button class="option other" aria-expanded="${String(own !== undefined)}" data-own="${id}|${at}">${
    options.length > 0 ? 'Something else…' : 'Write an answer…'
  }</button>${
    own !== undefined &&
    html`<textarea class="field" rows="2" data-answer="${id}|${at}" placeholder="Your answer to ${name}" aria-label="Your answer">${'\n'}${own}</textarea>`
  }</div>`
}

function answerHtml(question: Question, answer: string): Html {
  const { picked, own } = readAnswer(question, answer)
  return html`<div class="answer">${picked.map((label) => html`<span class="chip">→ ${inlineMarkdown(label)}</span>`)}${own && html`<blockquote>${own}</blockquote>`}</div>`
}

/** How the question was settled outside of Quillo. */
function noteHtml({ answered, via }: AskSource): Html | false {
  if (!answered) return false
  const { typed, text, at } = answered
  const what = typed ? 'You wrote' : text ? 'Answered' : 'Dismissed'
  return html`<p class="note">${what} ${wayOf({ via }).place} · ${clock(at)}</p>${text && html`<blockquote>${text}</blockquote>`}`
}

function backHtml(id: string, { dismissed }: AskSource): Html {
  return html`<p class="note">Dismissed · ${clock(dismissed!.at)} <button class="link" data-ask-again="${id}">Ask me again</button></p>`
}

function hintHtml({ via }: AskSource, name: string): Html {
  return html`<span class="hint cut">${name} ${wayOf({ via }).waits ? 'is waiting in its terminal' : 'keeps working meanwhile'}</span>`
}

function footHtml({ id, source }: Ask, name: string): Html {
  const begun = begunAnswers(id)
  const isReady = questionAnswers(source, begun).every(Boolean) && !inProgress.boxes.has(id)
  const byClick = singleChoiceQuestion(source) && begun.typed[0] === undefined
  return html`<footer>${hintHtml(source, name)}<span class="acts"><button class="tlink" data-put-away="${id}" data-tip="Already answered ${wayOf(source).place}? Stop asking here">Dismiss</button>${
    !byClick &&
    html`<button class="btn primary" data-send-answer="${id}" disabled="${!isReady && ''}">Answer${keysHtml('⌘↵')}</button>`
  }</span></footer>`
}
