import type { MapNode } from '../../../../common/records/map.ts'
import type { Walkthrough } from '../../../../common/records/walkthrough.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { agentName, shortPath, unique } from '../../../core/change/change-words.ts'
import { openStory } from '../../../core/change/open-story.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { pageState } from '../../../core/state/state.ts'
import {
  currentPart,
  currentWalkthrough,
  hasWalkPlan,
  onSplitOverview,
  partDone,
  tourState,
  walkKey,
  walkPlanCache,
  walkSteps,
  walkthroughCache,
} from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { severityDot } from '../../../kit/pieces/icons.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { reviewFileOrder } from '../../../review/attention/attention.ts'
import { inlineMarkdown } from '../../../review/embeds/agent-text.ts'
import { collectIssues } from '../../../review/issues/collect.ts'
import { fileKindWord } from '../../../review/model/file-kind.ts'
import { nodeById } from '../../../review/model/selection.ts'
import { isMessage, needsAnswer } from '../../../review/model/thread-state.ts'
import { agentTabAvailable } from '../../../review/talk/agent-tab.ts'
import { otherPartsRiskRow, walkMustRisksHtml, walkWorthCheckingHtml } from '../../risks/walk-risks.ts'
import { shortModel } from '../../story/sources.ts'
import { agoShort, ringIcon } from '../../story/status.ts'
import { shareButtonHtml } from '../share/share-sheet.ts'
import { isAiOff, waitsLessThan, walkState, walkWriting, writingFirstSteps } from '../walking/state.ts'
import { splitFirstSentence } from '../walking/walk-words.ts'
import { renderCommentWalkHero } from './comment-walk.ts'
import { nextOpenPart, renderSplitOverview } from './split-overview.ts'
import { doneMarkHtml, statsHtml, writingHtml } from './walk-pieces.ts'
import { renderStepDots } from './walk-route.ts'

const FILES_SHOWN = 8
const USUAL_MS = 10_000
const LONG_TITLE = 80

/** Renders the pane while no step is shown: the introduction, the end, or the parts to choose from. */
export function renderWalkHero(): Html {
  const { tour } = tourState
  if (!tour) return html``
  if (onSplitOverview()) return renderSplitOverview()
  if (tour.sub) return renderCommentWalkHero()
  const steps = walkSteps()
  return steps.length > 0 && tour.step > steps.length ? endHtml() : introHtml()
}

/** "opening" means that the page is still loading, and "none" that nothing has been written. */
type IntroState = 'off' | 'error' | 'writing' | 'opening' | 'none' | 'ready'

function introState(): IntroState {
  const reply = walkthroughCache.get(walkKey())
  const isPlanKnown = tourState.tour!.part !== undefined || walkPlanCache.has(tourState.tour!.at)
  if (isAiOff()) return 'off'
  if (reply?.state === 'error') return 'error'
  if (writingFirstSteps()) return 'writing'
  if (walkSteps().length > 0) return 'ready'
  return reply && isPlanKnown ? 'none' : 'opening'
}

/** Returns the files of the steps. Before these are written, returns the files that they will cover. */
function walkedFiles(): string[] {
  const steps = walkSteps()
  if (steps.length > 0) return unique(steps.map((step) => step.file))
  const files = filesByPath(pageState.analysis!)
  const part = currentPart()
  return reviewFileOrder().filter(
    (path) => (files.get(path)?.hunks.length ?? 0) > 0 && (!part || part.files.includes(path)),
  )
}

function introHtml(): Html {
  const walk = currentWalkthrough()
  const state = introState()
  const files = walkedFiles()
  const { title, lead } = titleOf(walk, state)
  return html`<section class="psec whero"><p class="eyebrow">Walkthrough${placeOfPart()}</p><h2 class="wtitle${
    title.length > LONG_TITLE && ' long'
  }">${inlineMarkdown(title)}</h2>${lead && html`<p class="wlead">${inlineMarkdown(lead)}</p>`}${
    state === 'opening' && writingHtml('Opening the walkthrough…')
  }${state === 'writing' && writingHtml(`Writing the walkthrough…${waitsLessThan(USUAL_MS) ? ' usually under 10s' : ''}`)}${
    state === 'error' &&
    html`<p class="wnote" role="alert">${walkthroughCache.get(walkKey())?.error || "Couldn't write the walkthrough"}</p>`
  }</section>${walkMustRisksHtml()}<section class="psec whero">${statsHtml(walkSteps().length, files)}${renderStepDots(0, { big: true })}${filesHtml(files)}${goHtml(state, walk)}</section>${walkWorthCheckingHtml(false, files.length)}`
}

function placeOfPart(): string {
  const { at, part } = tourState.tour!
  return part === undefined ? '' : ` ${part + 1} of ${walkPlanCache.get(at)?.plan?.parts.length}`
}

function titleOf(walk: Walkthrough | undefined, state: IntroState): { title: string; lead: string } {
  const { first, rest } = splitFirstSentence(walk?.intro ?? '')
  if (first) return { title: first, lead: rest }
  const part = currentPart()
  const promise =
    state === 'off'
      ? 'A guided tour needs AI texts. Without them, read the files in this order.'
      : 'A guided tour, file by file, of what changed and why.'
  const lead = part?.goal || (walk ? '' : promise)
  return { title: part?.title || openStory()?.summary || 'Walk me through this change', lead }
}

/** A click on a file opens its first step. Without steps, it opens the file itself. */
function filesHtml(files: readonly string[]): Html {
  const shown = walkState.allFiles === walkKey() ? files : files.slice(0, FILES_SHOWN)
  const hidden = files.length - shown.length
  const rows = shown.map((path) => {
    const first = walkSteps().findIndex((step) => step.file === path) + 1
    const own = walkSteps().filter((step) => step.file === path).length
    const word = own > 1 ? plural(own, 'step') : kindOf(nodeById(`file:${path}`))
    return html`<li><button class="hrow" title="${path}" data-walk-step="${first > 0 && first}" data-wfile="${first === 0 && path}"><i></i><span class="name cut">${shortPath(path)}</span><span class="end">${word}</span></button></li>`
  })
  return html`<ul class="wfiles">${rows}${hidden > 0 && html`<li><button id="walkFiles" class="more">+${hidden} more</button></li>`}</ul>`
}

const kindOf = (node: MapNode | undefined) => (node?.type === 'file' ? fileKindWord(node) : '')

function goHtml(state: IntroState, walk: Walkthrough | undefined): Html {
  return html`<div class="wgo">${goButton(state)}${
    tourState.tour!.part !== undefined && html`<button id="tourParts" class="tlink">All walkthroughs</button>`
  }<span class="wby">${bylineHtml(state, walk)}</span></div>`
}

function goButton(state: IntroState): Html | undefined {
  if (walkSteps().length > 0) {
    return html`<button id="tourStart" class="btn primary">Start${keysHtml('→')}</button>${shareButtonHtml('quiet')}`
  }
  if (state === 'opening') return undefined
  if (state === 'off') {
    const label = aidsState.aiDisabled ? 'Turn on Quillo AI' : 'Turn on AI summaries'
    return html`<button id="tourAi" class="btn primary">${label}</button>`
  }
  const label = state === 'error' ? 'Retry' : state === 'writing' ? 'Writing…' : 'Write the walkthrough'
  return html`<button id="tourWrite" class="btn primary" disabled="${state === 'writing' && ''}">${label}</button>`
}

/** Names the model that wrote the walkthrough, or would write it. */
function bylineHtml(state: IntroState, walk: Walkthrough | undefined): Html | string | undefined {
  const count = walkSteps().length
  if (walkWriting() && count > 0) {
    return html`${ringIcon('Writing the rest of the walkthrough', true)} writing steps · ${count} so far`
  }
  if (state === 'opening') return undefined
  if (walk) return `Written by ${shortModel(walk.model)} · ${agoShort(walk.at) || 'just now'}`
  if (state === 'off') return undefined
  const model = openStory()?.model
  return `${model ? `Uses ${shortModel(model)} · ` : ''}about one Explain call`
}

function endHtml(): Html {
  const { at, part } = tourState.tour!
  const walk = currentWalkthrough()!
  const steps = walkSteps()
  const files = unique(steps.map((step) => step.file)).length
  const next = part === undefined ? undefined : nextOpenPart(part)
  const unwritten = steps.filter((step) => step.extra || !step.text).length
  const title = next ? `Done: ${currentPart()?.title}` : `That’s the ${part === undefined ? '' : 'whole '}change.`
  return html`<section class="psec whero">${doneMarkHtml(walkKey())}<h2 class="wtitle">${title}</h2>${
    walk.outro && html`<p class="wlead">${inlineMarkdown(walk.outro)}</p>`
  }<p class="wnote">${plural(files, 'file')} · ${plural(steps.length, 'step')}${
    unwritten > 0 && ` · ${unwritten} not narrated`
  }</p></section>${walkMustRisksHtml()}${walkWorthCheckingHtml(true, files)}${leftHtml(part !== undefined && !next)}<section class="psec"><div class="wgo">${
    next &&
    html`<button class="btn primary" data-part="${next.at}">Next: ${walkPlanCache.get(at)!.plan!.parts[next.at]!.title} ›</button>`
  }${part !== undefined && html`<button id="tourParts" class="btn">All walkthroughs</button>`}${
    agentTabAvailable() &&
    html`<button id="tourQuestion" class="btn">Ask ${agentName() || 'the agent'}${part === undefined && ' about this change'}</button>`
  }${shareButtonHtml()}<button id="tourRestart" class="btn">Restart</button></div></section>`
}

/** Lists what else needs the user's attention. */
function leftHtml(isLastPart: boolean): Html | undefined {
  const issues = collectIssues().filter(({ sev }) => sev !== 'info')
  const asks = pageState.comments.filter(needsAnswer).length
  const open = pageState.comments.filter((comment) => comment.status === 'open' && !isMessage(comment)).length
  const agent = agentName() || 'The agent'
  const rows = [
    issues[0] && rowHtml('tourIssues', severityDot(issues[0].sev), `${plural(issues.length, 'issue')} still open`),
    asks > 0 &&
      rowHtml(
        'tourAsks',
        html`<i class="dot need"></i>`,
        `${agent} asked ${asks === 1 ? 'a question' : plural(asks, 'question')}`,
        'Answer ›',
      ),
    open > 0 && rowHtml('tourOpenComments', html`<i class="dot done"></i>`, plural(open, 'open comment')),
    isLastPart && otherPartsRiskRow(),
  ].filter((row) => row && row.text !== '')
  return rows.length > 0 ? html`<section class="psec">${rows}</section>` : undefined
}

function rowHtml(id: string, sign: Html, text: string, leads = 'Review ›'): Html {
  return html`<button id="${id}" class="hrow">${sign}<span class="text">${text}</span><span class="end">${leads}</span></button>`
}

/** Returns the title of the tab, with the progress. */
export function walkthroughTabTitle(): Html {
  const count = countText()
  return html`Walkthrough${count && html` <span class="n">${count}</span>`}`
}

function countText(): string {
  const { tour } = tourState
  if (tour?.sub) return '· comment'
  const changeId = pageState.openId ?? ''
  if (hasWalkPlan(changeId) && tour?.part === undefined) {
    const parts = walkPlanCache.get(changeId)?.plan?.parts ?? []
    const done = parts.filter(partDone).length
    return done > 0 ? `${done}/${parts.length}` : ''
  }
  const count = walkSteps().length
  const step = walkState.stepPerWalk.get(walkKey()) ?? 0
  if (count === 0) return ''
  if (step > count) return '✓'
  return step === 0 ? '·' : `${step}/${count}`
}
