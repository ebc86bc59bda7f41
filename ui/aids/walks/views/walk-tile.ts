import { unique } from '../../../core/change/change-words.ts'
import { canWalk, walkableFiles } from '../../../core/change/changes.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { pageState } from '../../../core/state/state.ts'
import { hasWalkPlan, partDone, tourState, walkPlanCache, walkSteps } from '../../../core/walk-model.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { keysHtml } from '../../../kit/pieces/keys.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { prefetchWalkthrough } from '../walking/following.ts'
import { walkState } from '../walking/state.ts'
import { loadWalkPlan } from '../walking/walk-loader.ts'
import { areaMinutes, changedAreas, stepMinutes } from '../walking/walk-words.ts'
import { renderStepDots } from './walk-route.ts'

/** Ids of changes whose plan was requested. */
const planAsked = new Set<string>()

interface Tile {
  title: string
  second: string
  button: string
  tip: string
  /** The step up to which the line of dots is filled. Without it, there is no line. */
  step?: number
}

/** Renders the tile that opens the walkthrough. It disappears once the user has reached the end. */
export function renderWalkTile(): Html {
  const { openId: changeId } = pageState
  if (!canWalk() || tourState.tour || !changeId) return html``
  if (aidsState.aiDisabled && walkSteps().length === 0) {
    return html`<p class="wtile off">Walkthrough · Quillo AI is off · <button id="tileAiOn" class="link">Turn on</button></p>`
  }
  if (!planAsked.has(changeId)) {
    planAsked.add(changeId)
    void lookAhead(changeId)
  }
  const tile = hasWalkPlan(changeId) ? partsTile(changeId) : stepsTile(changeId)
  return tile ? tileHtml(tile) : html``
}

/** Loads what the tile offers. */
async function lookAhead(changeId: string): Promise<void> {
  const { state } = await loadWalkPlan(changeId)
  if (state === 'small') await prefetchWalkthrough(changeId)
}

function tileHtml({ title, second, button, tip, step }: Tile): Html {
  return html`<section class="wtile"><div><b>${title}</b><small>${second}</small></div><button id="tourGo" class="btn primary" data-tip="${tip}">${button}${keysHtml('w')}</button>${
    step !== undefined && renderStepDots(step)
  }</section>`
}

function partsTile(changeId: string): Tile | undefined {
  const parts = walkPlanCache.get(changeId)?.plan?.parts
  const done = parts?.filter(partDone).length ?? 0
  if (parts && done === parts.length) return undefined
  const files = plural(walkableFiles().length, 'file')
  const tip = 'Choose a walkthrough'
  if (!parts) {
    return { title: 'Walk me through this change', second: `${files} · split by theme first`, button: 'Start', tip }
  }
  return done > 0
    ? { title: 'Continue the walkthroughs', second: `${done} of ${parts.length} done`, button: 'Choose', tip }
    : {
        title: `${parts.length} walkthroughs of this change`,
        second: `${files}, split by theme`,
        button: 'Choose',
        tip,
      }
}

function stepsTile(changeId: string): Tile | undefined {
  const steps = walkSteps()
  const count = steps.length
  const last = walkState.stepPerWalk.get(changeId) ?? 0
  if (count > 0 && last > count) return undefined
  if (count > 0 && last > 0) {
    const tip = 'Pick the walkthrough up where you left it'
    return { title: 'Continue', second: `Step ${last} of ${count}`, button: 'Continue', tip, step: last }
  }
  const tip = 'A guided tour, one changed area at a time'
  if (count > 0) {
    const files = plural(unique(steps.map((step) => step.file)).length, 'file')
    const title = `Walk me through these ${plural(count, 'step')}`
    return { title, second: `${files} · about ${stepMinutes(count)} min`, button: 'Start', tip, step: 0 }
  }
  const paths = walkableFiles().map(({ path }) => path)
  const areas = changedAreas(pageState.analysis!, paths)
  const second = `${plural(areas, 'changed area')} · about ${areaMinutes(areas)} min`
  return { title: 'Walk me through this change', second, button: 'Start', tip }
}
