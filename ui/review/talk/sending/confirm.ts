import type { AgentSession } from '../../../../common/records/agents.ts'
import { closeLayer, type Layer, openLayer } from '../../../core/layers/layers.ts'
import { on } from '../../../kit/events.ts'
import { draw } from '../../../kit/markup/draw.ts'
import { byIdOrNew } from '../../../kit/markup/elements.ts'
import { html } from '../../../kit/markup/html.ts'
import { sendOk } from './state.ts'

let answer: ((yes: boolean) => void) | undefined

const layer: Layer = {
  el: () => document.getElementById('confirm'),
  modal: true,
  keys(event) {
    const { key, target } = event
    // On the checkbox and on Cancel, Enter has its usual effect.
    if (key !== 'Enter' || (target as Element).matches('input, #cfNo')) return false
    event.preventDefault()
    event.stopImmediatePropagation()
    decide(true)
    return true
  },
  close() {
    layer.el()?.remove()
    answer?.(false)
    answer = undefined
  },
}

function decide(yes: boolean): void {
  const decided = answer
  answer = undefined
  const skip = document.getElementById('cfSkip') as HTMLInputElement
  decided?.(yes)
  if (yes && skip.checked) sendOk.add(skip.value)
  closeLayer(layer)
}

/**
 * Asks before waking an agent in the background, unless the user has chosen not to be asked again for this
 * conversation.
 */
export function confirmSendNow({ key, name }: AgentSession): Promise<boolean> {
  if (sendOk.has(key)) return Promise.resolve(true)
  closeLayer(layer)
  const el = byIdOrNew('confirm', { className: 'sheet' })
  draw(
    el,
    html`<div role="alertdialog" class="card" aria-modal="true" aria-labelledby="cfTitle" aria-describedby="cfText"><h2 id="cfTitle">Send the waiting comments to ${name} now?</h2><p id="cfText">This continues that session in the background, allowed to edit files in this worktree only. If it's open in the ${name} app, don't type into it until this finishes: messages from both places land in the same conversation.</p><label><input type="checkbox" id="cfSkip" value="${key}"> Don't ask again for this agent session</label><footer><button id="cfNo" class="btn">Cancel</button><button id="cfYes" class="btn primary">Send now</button></footer></div>`,
  )
  openLayer(layer)
  document.getElementById('cfYes')!.focus({ preventScroll: true })
  return new Promise((resolve) => (answer = resolve))
}

export function startConfirm(): void {
  on('click', '#cfYes', () => decide(true))
  on('click', '#cfNo', () => decide(false))
}
