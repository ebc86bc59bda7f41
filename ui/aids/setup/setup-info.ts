import type { AgentKind } from '../../../common/records/agents.ts'
import type { BrowserInfo } from '../../../common/records/browser.ts'
import type { SetupAgent, SetupInfo } from '../../../common/records/setup.ts'
import { getJson, type PostReply, postJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { marks, prefsState } from '../../core/state/state.ts'

/** What is watched, connected and chosen, as the engine last told it. */
export const setupState = { info: undefined as SetupInfo | undefined }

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

/** Changes something that the setup information tells. Whoever asks for that afterwards hears of the change. */
export async function postSetup<T>(path: string, body: unknown, failed?: string): Promise<PostReply<T>> {
  const reply = await postJson<T>(path, body, failed)
  underWay = undefined
  return reply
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
  aidsState.hostedAi = info.hosted !== null
  prefsState.prefs = info.prefs
  const hooks = Object.fromEntries(info.agents.map(({ kind, connected }) => [kind, connected]))
  const isNews = info.agents.some(({ kind, connected }) => !!marks.hooks[kind] !== connected)
  marks.hooks = hooks
  // What the pane offers depends on whether an agent can be reached.
  if (isNews) redrawPane()
}

/** The agent can be reached in both ways, as far as this machine lets it. */
export function browserToolReady({ kind, connected }: SetupAgent, browser: BrowserInfo | undefined): boolean {
  return connected && browser !== undefined && (browser.connected[kind] || !browser.npx)
}

/** Those that have to do with this machine. */
export function shownAgents({ agents }: SetupInfo): SetupAgent[] {
  return agents.filter(({ present, connected }) => present || connected)
}

/** What is there to be connected: of all agents on this machine, or of one. */
export function missingConnections(
  info: SetupInfo,
  browser: BrowserInfo | undefined,
  only?: AgentKind,
): Record<'found' | 'hooks' | 'browser', AgentKind[]> {
  const found = shownAgents(info).filter(({ kind }) => !only || kind === only)
  const kindsOf = (agents: SetupAgent[]) => agents.map(({ kind }) => kind)
  return {
    found: kindsOf(found),
    hooks: kindsOf(found.filter(({ connected }) => !connected)),
    browser: browser?.npx === false ? [] : kindsOf(found.filter(({ kind }) => !browser?.connected[kind])),
  }
}
