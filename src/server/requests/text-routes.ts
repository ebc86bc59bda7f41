import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { aiOffState, type ModelSettings, storySettings } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT, type WriteOptions } from '../../ai/prompts/write-options.ts'
import { walkPlan } from '../../ai/walks/walk-plan.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import { json } from './http.ts'
import { type ChangeRouteGroup, NEXT } from './route.ts'

/** A request for an AI text about an analyzed change, while AI is on. */
export interface TextRequest {
  context: EngineContext
  change: WorktreeSession
  url: URL
  settings: ModelSettings
  /** The options that all functions for AI texts share. */
  written: WriteOptions
  /** Unlike the change id, it differs for the next change in the same worktree. */
  changeKey: string
  /** `go` allows writing a missing text, `force` replaces an existing one. */
  go: boolean
  force: boolean
}

/** Returns the response data. The status is always 200, even if writing the text failed. */
type TextRoute = (asked: TextRequest) => object | Promise<object>

/** Creates a route group from handlers by path. While AI is off, every route responds with that state. */
export const textRoutes =
  (routes: Readonly<Record<string, TextRoute>>): ChangeRouteGroup =>
  async ({ context, response, url, change }) => {
    const { pathname, searchParams } = url
    const route = Object.hasOwn(routes, pathname) ? routes[pathname] : undefined
    if (!route) return NEXT
    const settings = storySettings()
    const written = settings && context.writeOptions(change, settings)
    if (!settings || !written) return json(response, aiOffState())
    const [go, force] = ['go', 'force'].map((name) => searchParams.get(name) === '1') as [boolean, boolean]
    const changeKey = `${change.id}|${written.change}`
    const answer = await route({ context, change, url, settings, written, changeKey, go, force })
    json(response, answer)
  }

/** Returns a part of the change's walkthrough plan by its index, or undefined if there is no such part. */
export async function partAt(written: WriteOptions, place: unknown): Promise<WalkPart | undefined> {
  const plan = await walkPlan({ ...written, context: NO_CONTEXT, generate: false })
  return plan && plan !== 'small' && /^\d+$/.test(String(place)) ? plan.parts[Number(place)] : undefined
}
