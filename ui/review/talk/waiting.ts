import type { WakeableKind } from '../../../common/agent-kinds.ts'
import { engineUrl } from '../../../common/engine-api.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { postJson } from '../../core/engine/requests.ts'
import { redraw, redrawPane } from '../../core/state/redraw.ts'
import { pageState } from '../../core/state/state.ts'
import { plural } from '../../kit/pieces/text.ts'
import { toast } from '../../kit/toast.ts'
import { agentByKey, newConversationToast, recipients } from './sending/agents.ts'
import { confirmSendNow } from './sending/confirm.ts'
import { reloadComments } from './sending/requests.ts'
import { inProgress } from './sending/state.ts'

/** Starts a new conversation with the waiting comments. */
export async function startNewConversation(kind: WakeableKind): Promise<void> {
  const { openId } = pageState
  const { error } = await postJson(engineUrl('POST /api/agent/start', openChange()), { kind }, "Couldn't start it")
  toast(error ?? newConversationToast(kind, false))
  await reloadComments(openId!)
}

/** Sends an agent the comments that wait for it, once the user has confirmed. */
export async function sendWaitingNow(key: string): Promise<void> {
  const agent = agentByKey(key, recipients())
  const { openId } = pageState
  if (!agent || inProgress.sendingTo || !(await confirmSendNow(agent))) return
  inProgress.sendingTo = key
  drawSending()
  const { error, count = 0 } = await postJson(engineUrl('POST /api/comments/send', { s: openId!, to: key }))
  inProgress.sendingTo = ''
  toast(error ?? `Sent ${plural(count, 'comment')} to ${agent.name}`)
  drawSending()
  await reloadComments(openId!)
}

/** Also redraws the change's menu, which shows the same button. */
function drawSending(): void {
  redrawPane()
  redraw('header')
}
