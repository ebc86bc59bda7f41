import type { UpdateState } from '../../common/records/updates.ts'
import { desktop } from '../core/state/state.ts'
import { on } from '../kit/events.ts'
import { draw } from '../kit/markup/draw.ts'
import { byIdOrNew } from '../kit/markup/elements.ts'
import { type Html, html } from '../kit/markup/html.ts'

const READY_NOTE = 'Restart when it suits you. It also installs the next time Quillo quits.'
const MANUAL_NOTE = 'This one needs a one-time download. Your projects and settings stay.'

/** The versions that the user has dismissed. Reset by a reload. */
const dismissedVersions = new Set<string>()
let shown: UpdateState | null = null

/** Shows a banner when an update of the desktop app can be installed. */
export function startUpdateBanner(): void {
  if (!desktop?.onUpdate || !desktop.getUpdate) return
  on('click', '#ubGo', () => {
    if (shown?.phase === 'ready') return desktop!.restartToUpdate()
    desktop!.downloadUpdate()
    dismiss()
  })
  on('click', '#ubLater', dismiss)
  desktop.onUpdate(showUpdateBanner)
  void desktop.getUpdate().then(showUpdateBanner)
}

function dismiss(): void {
  if (shown?.version) dismissedVersions.add(shown.version)
  showUpdateBanner(shown)
}

function showUpdateBanner(state: UpdateState | null): void {
  shown = state
  const banner = document.getElementById('updateBanner')
  const offered = state?.phase === 'ready' || state?.phase === 'manual'
  if (!offered || !state.version || dismissedVersions.has(state.version)) {
    banner?.remove()
    return
  }
  draw(byIdOrNew('updateBanner', { role: 'status' }), bannerView(state))
}

function bannerView({ phase, version, notes }: UpdateState): Html {
  const ready = phase === 'ready'
  return html`<b>Quillo ${version} is ${ready ? 'ready' : 'available'}</b>
    <p>${ready ? notes?.trim() || READY_NOTE : MANUAL_NOTE}</p>
    <div class="acts"><button id="ubGo" class="btn primary">${ready ? 'Restart and Update' : 'Download'}</button><button id="ubLater" class="btn">Later</button></div>`
}
