import type { DiffHunk } from '../../../../common/records/diff.ts'
import type { CommentWalk } from '../../../../common/records/walkthrough.ts'
import { unique } from '../../../core/change/change-words.ts'
import { placeNow } from '../../../core/change/lines-now.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import {
  currentStep,
  currentWalkthrough,
  firstLine,
  hunkAt,
  tourState,
  walkKey,
  walkSteps,
  walkthroughCache,
} from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { clock, fileName, plural } from '../../../kit/pieces/text.ts'
import { bodyHtml, diffBody, wholeRows } from '../../../review/diff/markup.ts'
import { inlineMarkdown, renderMarkdown } from '../../../review/embeds/agent-text.ts'
import { aroundNow } from '../../../review/model/around.ts'
import { nodeById } from '../../../review/model/selection.ts'
import { agentNameOf } from '../../../review/model/thread-state.ts'
import { stripAgentTags } from '../../../text/agent-tags.ts'
import { guessStartState } from '../../../text/highlight.ts'
import { highlightLanguage } from '../../../text/languages.ts'
import { shareButtonHtml } from '../share/share-sheet.ts'
import { isAiOff, waitsLessThan } from '../walking/state.ts'
import { splitFirstSentence } from '../walking/walk-words.ts'
import { walkedAnswer } from './comment-walk-menu.ts'
import { doneMarkHtml, statsHtml, writingHtml } from './walk-pieces.ts'
import { renderStepDots } from './walk-route.ts'

const A_FEW_SECONDS = 8000

function agentOfAnswer(otherwise: string): string {
  const { comment, turn } = walkedAnswer()
  return turn?.name ?? (comment ? agentNameOf(comment, aroundNow().agents) : otherwise)
}

/** Renders the agent's edit in the current step, as it was at the time of the answer. */
export function renderCommentWalkStep(): Html {
  const { file, hunks } = currentStep()!
  const blocks = hunks.flatMap((at) => {
    const hunk = hunkAt(file, at)
    return hunk ? blockHtml(file, hunk) : []
  })
  return html`${blocks}`
}

function blockHtml(file: string, hunk: DiffHunk): Html {
  const { turn } = walkedAnswer()
  const language = highlightLanguage(file)
  const none = new Map<number, never>()
  const state = guessStartState(
    hunk.lines.map(({ text }) => text),
    language,
  )
  const body = diffBody([{ kind: 'lines', lines: hunk.lines, state, hunk: 0 }], {
    path: file,
    language,
    severities: none,
    above: none,
    below: none,
    hunkTops: none,
    isPeek: true,
  })
  // The file may have been edited since, so find the current line.
  const first = firstLine([0], () => hunk)
  const code = hunk.lines.find(({ newNo }) => newNo === first)?.text
  const { line } = placeNow({ file, line: first, code })
  const isThere = nodeById(`file:${file}`) !== undefined
  return html`<section class="wedit"><p class="wscope"><b class="name">${fileName(file)}</b><span class="cut">before → after · ${agentOfAnswer('the agent')}’s edit${turn && ` at ${clock(turn.at)}`}</span>${
    isThere && html`<button class="tlink" data-wfile="${file}" data-line="${line}">Open file ›</button>`
  }</p><div class="diff peek">${bodyHtml(body, language, wholeRows(body))}</div></section>`
}

/** Renders the start and the end of an answer's walkthrough. */
export function renderCommentWalkHero(): Html {
  const count = walkSteps().length
  return count > 0 && tourState.tour!.step > count ? endHtml() : introHtml()
}

function introHtml(): Html {
  const { comment, turn } = walkedAnswer()
  const { first, rest } = splitFirstSentence(currentWalkthrough()?.intro ?? '')
  const steps = walkSteps()
  const said = turn && (stripAgentTags(turn.text).trim() || 'Resolved without a note.')
  return html`<section class="psec whero"><p class="eyebrow">Comment walk</p>${first && html`<h2 class="wtitle">${inlineMarkdown(first)}</h2>`}${
    rest && html`<p class="wlead">${inlineMarkdown(rest)}</p>`
  }${
    turn &&
    html`<blockquote><cite>${agentOfAnswer('Agent')} answered · ${clock(turn.at)}</cite>${renderMarkdown(said!)}</blockquote>`
  }${steps.length > 0 && html`${statsHtml(steps.length, unique(steps.map((step) => step.file)))}${renderStepDots(0, { big: true })}`}${stateHtml()}<div class="wgo"><button id="tourStart" class="btn primary" disabled="${steps.length === 0 && ''}">Start${keysHtml('→')}</button>${shareButtonHtml('quiet')}${
    comment && html`<button id="subThread" class="tlink">Open thread ›</button>`
  }</div></section>`
}

/** Explains why there are no steps. Returns undefined if there are some. */
function stateHtml(): Html | undefined {
  const reply = walkthroughCache.get(walkKey())
  if (reply?.state === 'missing') {
    return html`<p class="wnote">Changes no longer available: their snapshots were cleared.</p>`
  }
  if (reply?.state === 'error') {
    return html`<p class="wnote">${reply.error || "Couldn't write it"} · <button id="subRetry" class="link">Retry</button></p>`
  }
  if (isAiOff()) {
    const why = aidsState.aiDisabled ? 'Quillo AI is off' : 'Needs AI summaries'
    return html`<p class="wnote">${why} · <button id="tourAi" class="link">Turn on</button></p>`
  }
  if (walkSteps().length > 0) return undefined
  return writingHtml(
    reply
      ? `Writing the walkthrough…${waitsLessThan(A_FEW_SECONDS) ? ' a few seconds' : ''}`
      : 'Opening the walkthrough…',
  )
}

function endHtml(): Html {
  const { outro } = currentWalkthrough() as CommentWalk
  const steps = walkSteps()
  const files = unique(steps.map((step) => step.file)).length
  const name = walkedAnswer().turn?.name ?? 'The agent'
  return html`<section class="psec whero">${doneMarkHtml(`sub:${walkKey()}`)}<h2 class="wtitle">${name}’s changes for your comment</h2>${
    outro && html`<p class="wlead">${inlineMarkdown(outro)}</p>`
  }<p class="wnote">${plural(files, 'file')} · ${plural(steps.length, 'step')}</p><div class="wgo"><button id="subReply" class="btn primary">Reply</button>${shareButtonHtml()}<button id="tourRestart" class="btn">Restart</button></div></section>`
}
