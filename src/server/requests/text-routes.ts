import type { Address, ReplyOf } from '../../../common/engine-api.ts'
import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { aiOffState, type ModelSettings, storySettings } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT, type WriteOptions } from '../../ai/prompts/write-options.ts'
import { walkPlan } from '../../ai/walks/walk-plan.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import type { ChangeCall, ChangeRoutes, Sent } from './route.ts'

/** A request for an AI text about an analyzed change, while AI is on. */
export interface TextRequest {
  engine: EngineContext
  change: WorktreeSession
  settings: ModelSettings
  /** The options that all functions for AI texts share. */
  written: WriteOptions
  /** Unlike the change id, it differs for the next change in the same worktree. */
  changeKey: string
  /** `go` allows writing a missing text, `force` replaces an existing one. */
  go: boolean
  force: boolean
}

type AskedText = Pick<Sent<'GET /api/walk-plan'>, 'query'>

/** Like `ChangeRoutes`, but a handler is only called while AI is on. Writing a text may fail, which is a reply, too. */
type TextRoutes<A extends Address> = {
  readonly [K in A]: (asked: TextRequest & Sent<K>) => ReplyOf<K> | Promise<ReplyOf<K>>
}

/** Returns routes that reply with `AiOffState` while AI is off. */
export function textRoutes<A extends Address>(routes: TextRoutes<A>): Required<Pick<ChangeRoutes, A>> {
  const handlers = Object.entries<TextRoutes<A>[A]>(routes).map(([address, handler]) => {
    const answer = (call: ChangeCall & Sent<A>) => {
      const asked = textRequest(call)
      return asked ? handler({ ...asked, query: call.query, body: call.body }) : aiOffState()
    }
    return [address, answer]
  })
  return Object.fromEntries(handlers)
}

/** Returns undefined while AI is off. */
export function textRequest({ engine, change, query }: ChangeCall & AskedText): TextRequest | undefined {
  const settings = storySettings()
  const written = settings && engine.texts.writeOptions(change, settings)
  if (!settings || !written) return undefined
  const changeKey = `${change.id}|${written.change}`
  return { engine, change, settings, written, changeKey, go: query.go === '1', force: query.force === '1' }
}

/** Returns a part of the change's walkthrough plan by its index, or undefined if there is no such part. */
export async function partAt(written: WriteOptions, place: unknown): Promise<WalkPart | undefined> {
  const plan = await walkPlan({ ...written, context: NO_CONTEXT, generate: false })
  return plan && plan !== 'small' && /^\d+$/.test(String(place)) ? plan.parts[Number(place)] : undefined
}
