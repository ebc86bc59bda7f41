import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import { browserState } from '../../core/engine/browser-info.ts'
import { placeBelow } from '../../core/layers/layers.ts'
import { desktop, pageState } from '../../core/state/state.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { agentsStepHtml } from './agents/agents-step.ts'
import { isWaiting } from './agents/prompt.ts'
import { openAgentMenu } from './agents/step-actions.ts'
import { projectStepHtml } from './project-step.ts'
import { setupState } from './setup-info.ts'
import { type Setup, sheetState } from './state.ts'
import { renderWorkPickRows, workPickStepHtml } from './work-pick-step.ts'

const STEPS = ['project', 'agents', 'pick'] as const
const LABELS = { project: 'Add a project', agents: 'Connect agents', pick: 'Pick your work' }

/** The step that was drawn last. */
let drawnStep: Setup['step'] | undefined

/** Draws the sheet. A new step gets the focus. */
export function drawSetup(): void {
  const { setup } = sheetState
  const el = byId('setup')
  el.hidden = !setup
  if (!setup) {
    drawnStep = undefined
    el.replaceChildren()
    return
  }
  const { step, pick } = setup
  el.className = setup.isFirst ? 'sheet firstrun' : 'sheet'
  draw(el, sheetHtml(setup))
  if (pick?.ids) draw(byId('pickRows'), renderWorkPickRows(pick, pageState.changes))
  for (const kind of AGENT_KINDS) {
    const menu = document.getElementById(`menu-${kind}`)
    if (menu) placeBelow(menu, byId(`more-${kind}`), { width: 220, align: 'right' })
  }
  if (step === drawnStep) return
  drawnStep = step
  const first = el.querySelector<HTMLElement>('#setupPath, .btn.primary, .btn') ?? el.querySelector('button')
  first?.focus({ preventScroll: true })
}

function sheetHtml(setup: Setup): Html {
  const at = STEPS.indexOf(setup.step)
  const way = (setup.pick?.inFlow ?? true) && progressHtml(at)
  return html`<div role="dialog" aria-modal="true" aria-label="Set up Quillo" class="card setup">${way}${
    !setup.isFirst && html`<button id="setupClose" class="ibtn" aria-label="Close">${icons.close}</button>`
  }${stepHtml(setup)}</div>`
}

function progressHtml(at: number): Html {
  return html`<p class="way">${STEPS.map(
    (_, step) => html`<i class="${step < at ? 'past' : step === at && 'here'}"></i>`,
  )}<span>${LABELS[STEPS[at]!]}</span></p>`
}

function stepHtml(setup: Setup): Html {
  const { info } = setupState
  if (setup.step === 'project') return projectStepHtml(setup, info, desktop !== undefined)
  if (setup.step === 'pick') return workPickStepHtml(setup.pick!, setup.name!, pageState.changes)
  return agentsStepHtml(setup, { info, browser: browserState.info, waiting: isWaiting(), menu: openAgentMenu() })
}
