import { engineUrl } from '../../../common/engine-api.ts'
import type { TabInput } from '../../../common/records/browser.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { toast } from '../../kit/toast.ts'
import { createInputQueue } from './stream/input.ts'
import { overlay } from './stream/overlay.ts'
import { screenEl } from './stream/screen.ts'
import { browserShown, liveState } from './stream/tabs.ts'

const GIVE_BACK_MS = 2 * 60_000

const queue = createInputQueue((message) => postJson(engineUrl('POST /api/browser/input', openChange()), message))
let giveBack: ReturnType<typeof setTimeout> | undefined

/** Sends user input to the watched tab. */
export function send(input: TabInput): void {
  if (liveState.inControl && input.type !== 'size') giveBackLater()
  if (liveState.activeTab) void queue(liveState.activeTab, input)
}

/** Navigates the watched tab. `to` is a URL, "back", "forward", "reload" or "stop". */
export const goTo = (to: string): void => send({ type: 'nav', to })

/** Returns the selected text of the watched tab. Doesn't restart the idle timer of the user's control. */
export async function selectedText(): Promise<string> {
  const { activeTab: tab } = liveState
  const { text = '' } = ((tab && (await queue(tab, { type: 'copy' }))) || {}) as { text?: string }
  return text
}

/** With control, the user can click and type in the page. Control ends after two idle minutes. */
export function setControl(isOn: boolean): void {
  liveState.inControl = isOn
  clearTimeout(giveBack)
  if (isOn) {
    overlay.setOn(false)
    giveBackLater()
    screenEl().focus({ preventScroll: true })
  }
  if (browserShown()) redraw('browser')
}

function giveBackLater(): void {
  clearTimeout(giveBack)
  giveBack = setTimeout(() => {
    setControl(false)
    toast('Gave the browser back after 2 idle minutes')
  }, GIVE_BACK_MS)
}

/** The user can either annotate or control the page. */
export function toggleAnnotating(): void {
  if (!overlay.on()) setControl(false)
  overlay.setOn(!overlay.on())
}
