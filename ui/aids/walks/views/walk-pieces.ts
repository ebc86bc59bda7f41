import { pageState } from '../../../core/state/state.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { dashedRing } from '../../../kit/pieces/icons.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { walkState } from '../walking/state.ts'
import { areaMinutes, changedAreas, stepMinutes } from '../walking/walk-words.ts'

/** `steps` is 0 until the number is known. */
export function statsHtml(steps: number, files: readonly string[]): Html {
  const minutes = steps > 0 ? stepMinutes(steps) : areaMinutes(changedAreas(pageState.analysis!, files))
  return html`<p class="wstats">${steps > 0 && countHtml(steps, 'step')}${countHtml(files.length, 'file')}<span><b>~${minutes} min</b> to read</span></p>`
}

function countHtml(count: number, word: string): Html {
  const [number, noun] = plural(count, word).split(' ')
  return html`<span><b>${number}</b> ${noun}</span>`
}

/** Renders a placeholder for a text that is being written. */
export function writingHtml(text: string): Html {
  return html`<p class="wwait">${dashedRing(true)}${text}</p><div class="skel" aria-hidden="true"><i class="bar"></i><i class="bar short"></i></div>`
}

/** Renders the mark at the end of a walkthrough. It is animated when the end is reached for the first time. */
export function doneMarkHtml(walk: string): Html {
  const { finishShown } = walkState
  const isFirst = !finishShown.has(walk)
  finishShown.add(walk)
  return html`<svg class="wdone${isFirst && ' drawn'}" width="32" height="32" viewBox="0 0 32 32" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="16" cy="16" r="14" pathLength="1"/><path d="m10 16.5 4.5 4.5L22.5 12" pathLength="1"/></svg>`
}
