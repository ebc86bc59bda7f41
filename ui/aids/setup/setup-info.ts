import type { SetupInfo } from '../../../common/records/setup.ts'
import { aidsState } from '../../core/aids-state.ts'
import { fill } from '../../core/ports.ts'
import { keepScroll, redraw } from '../../core/redraw.ts'
import { getJson } from '../../core/requests.ts'
import { exportedPage, fixturesMode, marks, prefsState } from '../../core/state.ts'

/** What is watched, connected and chosen, as the engine last told it. */
const setupState = { info: undefined as SetupInfo | undefined }

let underWay: Promise<SetupInfo | null> | undefined
let asked = 0
let taken = 0

/**
 * Has the page know what is set up. Whoever asks while a question is under way gets its answer too. Null when the
 * engine doesn't answer.
 */
export function loadSetupInfo(): Promise<SetupInfo | null> {
  underWay ??= ask(++asked)
  return underWay
}

async function ask(question: number): Promise<SetupInfo | null> {
  const info = await getJson<SetupInfo>('/api/setup').catch(() => null)
  if (question === asked) underWay = undefined
  if (!info) return null
  // An answer that was overtaken tells what was.
  if (question > taken) {
    taken = question
    take(info)
  }
  return setupState.info!
}

function take(info: SetupInfo): void {
  setupState.info = info
  aidsState.aiDisabled = !info.aiOn
  prefsState.prefs = info.prefs
  const hooks = Object.fromEntries(info.agents.map(({ kind, connected }) => [kind, connected]))
  const isNews = info.agents.some(({ kind, connected }) => !!marks.hooks[kind] !== connected)
  marks.hooks = hooks
  // What the pane offers depends on whether an agent can be reached.
  if (isNews) keepScroll(() => redraw('pane'))
}

/** There is nobody to ask for a saved page, nor for made-up data. */
export function startSetupInfo(): void {
  if (!exportedPage && !fixturesMode) fill('aids', { loadSetupInfo })
}
