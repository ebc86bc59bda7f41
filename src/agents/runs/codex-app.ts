import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../../base/message-of.ts'
import { codexHome } from '../kinds/codex.ts'
import { type Frame, Router } from './codex-router.ts'

export interface AppMessage {
  /** Codex's own id of the conversation. */
  threadId: string
  text: string
  /** The app doesn't start a second turn for the same id. */
  messageId: string
  socket?: string
  /** Timeouts for connecting to the app, for finding the window that has the thread open, and for starting the turn. */
  helloMs?: number
  ownerMs?: number
  turnMs?: number
}

export type AppReply =
  | { ok: true; turnId?: string }
  /** `owned`: a window has the thread open, but didn't accept the message. */
  | { ok: false; owned: boolean; error: string }

/** The app's own timeouts are shorter than ours by this time, so that it can still answer. */
const OWNER_MARGIN_MS = 1000
const TURN_MARGIN_MS = 2000

/**
 * Starts a turn in the window of the Codex app that has a thread open, as if the user had typed the message there.
 * Never throws.
 */
export async function sendToCodexApp(message: AppMessage): Promise<AppReply> {
  const { socket = join(codexHome(), 'ipc', 'ipc.sock') } = message
  if (!existsSync(socket)) return failed("the Codex app isn't running")
  const router = new Router(socket)
  try {
    await router.connected
    return await converse(router, message)
  } catch (error) {
    return failed(`couldn't reach the Codex app (${messageOf(error)})`)
  } finally {
    router.close()
  }
}

async function converse(router: Router, message: AppMessage): Promise<AppReply> {
  const { threadId, text, messageId, helloMs = 3000, ownerMs = 12_000, turnMs = 40_000 } = message

  const hello = await router.ask({ method: 'initialize', params: { clientType: 'quillo' }, waitMs: helloMs })
  const clientId = member(hello.result, 'clientId')
  if (!isSuccess(hello) || typeof clientId !== 'string') {
    return failed(`the Codex app didn't accept Quillo (${errorOf(hello)})`)
  }
  router.clientId = clientId

  const owner = await router.ask({
    method: 'thread-owner-discovery',
    params: { hostId: 'local', conversationId: threadId },
    waitMs: ownerMs,
    extra: { timeoutMs: ownerMs - OWNER_MARGIN_MS },
  })
  const targetClientId = owner.handledByClientId
  if (!isSuccess(owner) || !targetClientId) {
    return failed(`the thread isn't open in the Codex app (${errorOf(owner)})`)
  }

  const input = [{ type: 'text', text, text_elements: [] }]
  const turn = await router.ask({
    method: 'thread-follower-start-turn',
    params: { conversationId: threadId, turnStart: { request: { threadId, input, clientUserMessageId: messageId } } },
    waitMs: turnMs,
    extra: { targetClientId, timeoutMs: turnMs - TURN_MARGIN_MS },
  })
  if (!isSuccess(turn)) return failed(`the Codex app didn't start it (${errorOf(turn)})`, true)
  const turnId = member(member(member(turn.result, 'result'), 'turn'), 'id')
  return { ok: true, ...(typeof turnId === 'string' && { turnId }) }
}

function isSuccess({ resultType }: Frame): boolean {
  return resultType === 'success'
}

function errorOf({ error }: Frame): string {
  return typeof error === 'string' ? error : 'unknown error'
}

function member(value: unknown, name: string): unknown {
  return (value as Frame | null | undefined)?.[name]
}

function failed(error: string, owned = false): AppReply {
  return { ok: false, owned, error }
}
