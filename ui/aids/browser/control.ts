import type { TabInput } from '../../../common/records/browser.ts'
import { postJson } from '../../core/engine/requests.ts'
import { redraw } from '../../core/state/redraw.ts'
import { toast } from '../../kit/toast.ts'
import { createInputQueue } from './stream/input.ts'
import { overlay } from './stream/overlay.ts'
import { screenEl } from './stream/screen.ts'
import { browserUrl } from './stream/stream.ts'
import { browserShown, liveState } from './stream/tabs.ts'

const GIVE_BACK_MS = 2 * 60_000

const queue = createInputQueue((message) => postJson(browserUrl('/input'), message))
let giveBack: ReturnType<typeof setTimeout> | undefined

/** Does something in the watched tab for the reviewer, after what they did before. */
export function send(input: TabInput): void {
  if (liveState.inControl && input.type !== 'size') giveBackLater()
  if (liveState.activeTab) void queue(liveState.activeTab, input)
}

/** Leads the watched tab to an address, or a step through those that it had. */
export const goTo = (to: string): void => send({ type: 'nav', to })

/** What is selected in the watched tab. Asking is not the reviewer's doing there: it changes nothing. */
export async function selectedText(): Promise<string> {
  const { activeTab: tab } = liveState
  const { text = '' } = ((tab && (await queue(tab, { type: 'copy' }))) || {}) as { text?: string }
  return text
}

/** Lets the reviewer click and type in the page, until they give it back or leave it alone for a while. */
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

/** Who notes things on the page doesn't use it meanwhile. */
export function toggleAnnotating(): void {
  if (!overlay.on()) setControl(false)
  overlay.setOn(!overlay.on())
}
