import type { CommentWalk, WalkStep } from '../../../../common/records/walkthrough.ts'
import { agentName } from '../../../core/change/change-words.ts'
import { riskState } from '../../../core/risk-model.ts'
import {
  currentPart,
  currentStep,
  currentWalkthrough,
  tourState,
  walkPlanCache,
  walkSteps,
} from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { fileName, linesLabel, plural } from '../../../kit/pieces/text.ts'
import { inlineMarkdown } from '../../../review/embeds/agent-text.ts'
import { plainText } from '../../../text/inline.ts'
import { possessive } from '../../risks/risk-status.ts'
import { ringIcon } from '../../story/status.ts'
import { walkState, walkWriting } from '../walking/state.ts'
import { splitFirstSentence } from '../walking/walk-words.ts'
import { renderCommentWalkScope, walkSwitchHtml } from './comment-walk-menu.ts'
import { renderStepDots } from './walk-route.ts'

const LONG_TEXT = 260
const MOST_ASKS = 2

/** Renders the header that stays visible during a walkthrough: the position, and the text of the step. */
export function renderWalkHeader(): Html {
  const { tour } = tourState
  if (!tour) return html``
  const step = currentStep()
  const note = noteHtml()
  return html`<div class="walkhead">${tour.sub ? renderCommentWalkScope() : (renderPartScope() ?? walkSwitchHtml())}${navigationHtml(step)}${
    step
      ? html`${textHtml(step)}${stepNote(step, note)}${actionsHtml(step)}`
      : note && html`<p class="wnote">${note}</p>`
  }</div>`
}

/** Renders the title of the current part, with a link to all parts. */
export function renderPartScope(): Html | undefined {
  const { tour } = tourState
  const part = currentPart()
  if (!tour || !part) return undefined
  const { parts } = walkPlanCache.get(tour.at)!.plan!
  return html`<p class="wscope"><span class="n">${tour.part! + 1} of ${parts.length}</span><span class="cut" data-tip="${part.goal}">${part.title}</span><button id="tourParts" class="tlink">All walkthroughs ›</button></p>`
}

function navigationHtml(step: WalkStep | undefined): Html {
  const at = tourState.tour!.step
  const count = walkSteps().length
  const isLast = count === 0 || at > count || (walkWriting() && at === count)
  const place = step ? `${at} / ${count}` : at === 0 ? 'Intro' : 'End'
  const isLooking = step && !tourState.tour!.sub && riskState()?.state === 'working'
  return html`<div class="wnav"><button id="tourPrev" class="ibtn" aria-label="Previous step" data-tip="Previous step" data-key="←" disabled="${at === 0 && ''}">‹</button><span class="n">${place}</span><button id="tourNext" class="ibtn" aria-label="Next step" data-tip="Next step" data-key="→" disabled="${isLast && ''}">›</button>${
    isLooking && ringIcon(`Looking for risks in ${possessive(agentName())} last edit…`, true)
  }${renderStepDots(at, { live: true })}</div>`
}

/** Returns a note about the walkthrough itself, for example that it is outdated. */
function noteHtml(): Html | undefined {
  const walk = currentWalkthrough()
  if (walkWriting() && walkSteps().length > 0) {
    return html`${ringIcon('Writing the rest of the walkthrough', true)} writing more steps…`
  }
  if (!walk) return undefined
  if (walk.stale) {
    const own = walk.steps.filter((step) => step.user && step.lines).length
    return html`${ringIcon('Written for an earlier version of this diff')} Written for an earlier version · <button id="tourRewrite" class="link">Rewrite${own > 0 && ` · drops ${plural(own, 'step')} you added`}</button>`
  }
  const { changedAgain = [] } = walk as Partial<CommentWalk>
  if (changedAgain.length === 0) return undefined
  return html`${ringIcon('Changed again after this answer')} ${changedAgain.map(fileName).join(', ')} changed again after this answer · this shows the edit as it was`
}

function textHtml(step: WalkStep): Html {
  if (step.extra || !step.text) return unwrittenHtml(step)
  const { first, rest } = splitFirstSentence(step.text)
  const isFolded = rest.length > LONG_TEXT && !walkState.tourMore
  return html`<p class="wwhy">${inlineMarkdown(first)}</p>${
    rest && html`<p class="wtext${isFolded && ' clamp'}">${inlineMarkdown(rest)}</p>`
  }${isFolded && html`<button id="tourMore" class="tlink">More ›</button>`}`
}

function unwrittenHtml({ file, hunks, extra }: WalkStep): Html {
  const isSmall = extra && walkSteps().every((step) => step.file !== file || step.extra)
  const { explainAreasBusy: busy } = tourState
  return html`<p class="wtext">Also changed in this file · ${plural(hunks.length, 'area')}${
    isSmall && ' · not narrated: small or mechanical change'
  } <button id="tourExplainAreas" class="link" disabled="${busy && ''}">${
    busy ? html`${ringIcon('Explaining', true)}Explaining…` : 'Explain these areas'
  }</button></p>`
}

function stepNote({ user, lines }: WalkStep, note: Html | undefined): Html | undefined {
  const parts = [
    user && html`You asked${lines && ` · ${linesLabel(...lines)}`}`,
    user && lines && html`<button id="tourRemove" class="link">Remove from walk</button>`,
    note,
  ].filter((part) => part)
  return parts.length > 0
    ? html`<p class="wnote">${parts.map((part, at) => html`${at > 0 && ' · '}${part}`)}</p>`
    : undefined
}

function actionsHtml({ asks = [] }: WalkStep): Html {
  const questions = asks.length > 0 ? asks.slice(0, MOST_ASKS) : ['Why here?']
  return html`<div class="wacts">${questions.map((ask) => html`<button class="wask" data-wask="${ask}">${plainText(ask)}</button>`)}<button id="tourComment" class="wask" data-tip="Ask a question, or say what to change" data-key="a">Ask ${agentName() || 'the agent'}</button><span class="wkeys">${keysHtml('← →')} steps · <button id="tourExit" data-tip="Leave the walkthrough">${keysHtml('Esc')}</button></span></div>`
}
