import { RUNNER_NAME } from '../../../common/model-servers.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redraw } from '../../core/state/redraw.ts'
import { exportedPage } from '../../core/state/state.ts'
import { readText, writeText } from '../../core/state/storage.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { thisMachine } from '../../kit/pieces/keys.ts'

const GONE = 'quillmap-ai-nudge'

let isGone = false

export function startAiNudge(): void {
  isGone = readText(GONE) === 'off'
  on('click', '#aiNudgeGone', dismissAiNudge)
}

/** Hides the hint for good. */
export function dismissAiNudge(): void {
  isGone = true
  writeText(GONE, 'off')
  redraw('strip')
}

/** Returns the first server that has a model. */
export function firstLocalServer() {
  return aidsState.localServers.find(({ models }) => models.length > 0)
}

/** Returns a hint that AI summaries are off, with a button to turn them on. */
export function aiNudge(): Html | undefined {
  if (!aidsState.storyOff || exportedPage) return undefined
  if (aidsState.aiDisabled) {
    return html`<span>Quillo AI is off · <button id="aiTurnOn" class="link">Turn on</button></span>`
  }
  if (isGone) return undefined
  const server = firstLocalServer()
  const way = server ? `Use ${RUNNER_NAME[server.runner]} on ${thisMachine()}` : 'Turn on'
  return html`<span><button id="aiNudge" class="link">AI summaries off · ${way}</button><button id="aiNudgeGone" class="ibtn" data-tip="Don't show this again" aria-label="Dismiss">${icons.close}</button></span>`
}
