import { type Address, type BodyOf, type EngineUrl, engineUrl, type ReplyOf } from '../../../common/engine-api.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { BrowserInfo } from '../../../common/records/browser.ts'
import type { SetupAgent, SetupInfo } from '../../../common/records/setup.ts'
import { getJson, type PostReply, postJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { redrawPane } from '../../core/state/redraw.ts'
import { marks, prefsState } from '../../core/state/state.ts'

/** Undefined until the engine has answered. */
export const setupState = { info: undefined as SetupInfo | undefined }

let request: Promise<SetupInfo | null> | undefined
let asked = 0
let taken = 0

/** Loads the setup information. Simultaneous calls share a request. Returns null if the engine doesn't respond. */
export function loadSetupInfo(): Promise<SetupInfo | null> {
  request ??= ask(++asked)
  return request
}

/** Changes the setup. Later calls of `loadSetupInfo` send a new request, so that they include the change. */
export async function postSetup<A extends Address>(
  url: EngineUrl<A>,
  body: BodyOf<A>,
  failed?: string,
): Promise<PostReply<ReplyOf<A>>> {
  const reply = await postJson(url, body, failed)
  request = undefined
  return reply
}

async function ask(question: number): Promise<SetupInfo | null> {
  const info = await getJson(engineUrl('GET /api/setup')).catch(() => null)
  if (question === asked) request = undefined
  if (!info) return null
  // Ignore responses that arrive after a newer one.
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
  // The pane depends on which agents are connected.
  if (isNews) redrawPane()
}

/** Whether the agent is fully connected. Without Node, the browser tool isn't needed for that. */
export function browserToolReady({ kind, connected }: SetupAgent, browser: BrowserInfo | undefined): boolean {
  return connected && browser !== undefined && (browser.connected[kind] || !browser.npx)
}

/** Returns the agents that are installed or connected on this machine. */
export function shownAgents({ agents }: SetupInfo): SetupAgent[] {
  return agents.filter(({ present, connected }) => present || connected)
}

/** Returns the agents on this machine, and those without hooks or browser tool. `only` limits this to one agent. */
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
