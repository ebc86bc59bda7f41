import { tourState, walkSteps } from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'

/** Steps are only marked while a walkthrough is open. */
const stepsNow = () => (tourState.tour ? [...walkSteps().entries()] : [])

/** Renders the marks of the steps that start at a hunk. */
export function stepMarkHtml(path: string, hunk: number): Html {
  const own = stepsNow().filter(
    ([, step]) => step.file === path && !(step.user && step.lines) && Math.min(...step.hunks) === hunk,
  )
  return marksHtml(own.map(([at]) => buttonHtml(at + 1, `◆ ${at + 1}`)))
}

/** Renders the marks of the steps that the user has added at a line. */
export function userStepMarkHtml(path: string, line: number): Html {
  const own = stepsNow().filter(([, step]) => step.file === path && step.user && step.lines?.[0] === line)
  return marksHtml(own.map(([at]) => buttonHtml(at + 1, `◇ Step ${at + 1} · you asked`)))
}

function marksHtml(buttons: readonly Html[]): Html {
  return buttons.length > 0 ? html`<div class="tmark">${buttons}</div>` : html``
}

function buttonHtml(step: number, text: string): Html {
  const isShown = tourState.tour?.step === step
  return html`<button class="${isShown && 'on'}" data-walk-step="${step}" data-tip="Go to step ${step}">${text}</button>`
}
