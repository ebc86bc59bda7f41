import { openSettings } from '../aids/settings/settings.ts'
import { on } from '../kit/events.ts'
import { draw } from '../kit/markup/draw.ts'
import { byId } from '../kit/markup/elements.ts'
import { html } from '../kit/markup/html.ts'
import { icons } from '../kit/pieces/icons.ts'

/** In pixels. The buttons at the bottom of a narrower sidebar have no text. */
const ROOMY = 266

export function startFoot(): void {
  draw(byId('feedbackBtn'), html`${icons.feedback}`)
  draw(byId('keysBtn'), html`${icons.keyboard}`)
  draw(byId('settingsBtn'), html`${icons.gear}`)
  on('click', '#settingsBtn', () => openSettings('general'))
  const side = document.querySelector('.side')!
  new ResizeObserver(() => side.classList.toggle('tightfoot', side.clientWidth < ROOMY)).observe(side)
}
