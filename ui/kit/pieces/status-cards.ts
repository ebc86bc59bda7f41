import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import { type Html, html } from '../markup/html.ts'
import { productMark } from './icons.ts'
import { ANALYSIS_STEPS } from './vocabulary.ts'

/** The positions of placeholder boxes on the map during an analysis, in percent from the left and the top. */
const GHOST_SPOTS = [
  [13, 14],
  [13, 42],
  [13, 70],
  [32, 24],
  [32, 54],
  [32, 82],
  [51, 12],
  [51, 38],
  [51, 64],
  [70, 26],
  [70, 52],
  [70, 78],
  [87, 44],
] as const

/** Returns how many of the placeholder boxes are highlighted. */
export function litGhosts(progress?: AnalysisProgress): number {
  if (!progress || progress.step === 0) return 0
  if (progress.step > 1) return GHOST_SPOTS.length
  return Math.floor((GHOST_SPOTS.length * progress.done) / Math.max(progress.total, 1))
}

/** The list of analysis steps. `counts` has the number of files or checks in each finished step, if known. */
export function stepListHtml(progress?: AnalysisProgress, counts: readonly (number | undefined)[] = []): Html {
  return html`${ANALYSIS_STEPS.map((label, step) => {
    const past = progress && step < progress.step
    const now = progress && step === progress.step
    const count = past ? counts[step] : now && `${progress.done} / ${progress.total}`
    return html`<li class="${(past && 'done') || (now && 'now')}"><span>${label}</span><span class="n">${count}</span></li>`
  })}`
}

export interface LoadingCard {
  title: string
  sub?: string
  hint?: string
  /** Adds an empty list for `stepListHtml`. */
  steps?: boolean
}

export function loadingCardHtml({ title, sub, hint, steps }: LoadingCard): Html {
  return html`<div class="ghosts" aria-hidden="true">${GHOST_SPOTS.map(
    ([left, top]) => html`<i class="ghost" style="left:${left}%;top:${top}%"></i>`,
  )}</div>
  <div class="scard" role="status">${productMark(56)}<b>${title}</b>${sub && html`<span class="sub">${sub}</span>`}${
    steps && html`<ol id="loadSteps"></ol>`
  }${hint && html`<p>${hint}</p>`}</div>`
}

export interface ErrorCard {
  title: string
  error: string
  canRetry: boolean
}

export function errorCardHtml({ title, error, canRetry }: ErrorCard): Html {
  return html`<div class="scard" role="alert">${productMark(56, 'still')}<b>${title}</b><span class="sub">${error}</span>
    <div class="acts">${canRetry && html`<button id="loadRetry" class="btn primary">Try again</button>`}<button id="loadCopy" class="btn">Copy error</button></div></div>`
}

/** Placeholders for the pane's content while it is loading. */
export function sideSkeletonHtml(): Html {
  return html`<div class="skel" aria-hidden="true"><i class="bar"></i><i class="bar short"></i>${[1, 2, 3, 4, 5].map(
    (row) => html`<i class="row" style="animation-delay:${row * 120}ms"></i>`,
  )}</div>`
}
