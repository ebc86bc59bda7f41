import type { WalkPart } from '../../../common/records/walkthrough.ts'
import { aiOffState, type ModelSettings, storySettings } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT, type WriteOptions } from '../../ai/prompts/write-options.ts'
import { walkPlan } from '../../ai/walks/walk-plan.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import { json } from './http.ts'
import { type ChangeRouteGroup, NEXT } from './route.ts'

/** A request for a text about an analysed change, while there is somebody who can write. */
export interface TextRequest {
  context: EngineContext
  change: WorktreeSession
  url: URL
  settings: ModelSettings
  /** What every writer is handed. */
  written: WriteOptions
  /** Names the change among all: its folder may have another one by the time that a text is written. */
  changeKey: string
  /** Whether it may be written, and anew although there is one. */
  go: boolean
  force: boolean
}

/** Gives the data of the answer; a text route answers 200 whatever came of the writing. */
type TextRoute = (asked: TextRequest) => object | Promise<object>

/** The routes by their address. Each answers "off" while nobody can write. */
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

/** The part of the change's plan at this place in its list; nothing when there is no such part. */
export async function partAt(written: WriteOptions, place: unknown): Promise<WalkPart | undefined> {
  const plan = await walkPlan({ ...written, context: NO_CONTEXT, generate: false })
  return plan && plan !== 'small' && /^\d+$/.test(String(place)) ? plan.parts[Number(place)] : undefined
}
