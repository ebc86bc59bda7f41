import { textOrNone } from '../../../common/json-values.ts'
import type { BrowserInfo, BrowserStatus } from '../../../common/records/browser.ts'
import {
  browserConnected,
  connectBrowser,
  disconnectBrowser,
  previewBrowser,
} from '../../agents/connect/connect-browser.ts'
import { browserPrompt } from '../../agents/connect/connect-prompts.ts'
import { shareNpmSettings } from '../../agents/connect/npm-settings.ts'
import { realPath } from '../../base/files/paths.ts'
import { messageOf } from '../../base/message-of.ts'
import { findNpx } from '../../browser/program/find-shell.ts'
import type { EngineContext } from '../context/context.ts'
import { logErrors } from '../context/log-errors.ts'
import { agentOf } from '../requests/agent-of.ts'
import { DONE, Refused, type Routes } from '../requests/route.ts'

/** The agents' browser, its tabs, and the agents that are connected to it. */
export const browserRoutes = {
  'GET /api/browser': ({ context, changeId }) => browserInfo(context, changeId),

  'GET /api/browser/preview': async ({ context, query }) =>
    previewBrowser(agentOf(query.kind), await context.agentsPort()),

  async 'GET /api/browser/prompt'({ context, query }) {
    await shareNpmSettings()
    return { prompt: browserPrompt(agentOf(query.kind), await context.agentsPort()) }
  },

  'POST /api/browser/start': async ({ context }) => ({ status: await context.startBrowser() }),

  async 'POST /api/browser/stop'({ context }) {
    await context.stopBrowser()
    return DONE
  },

  'POST /api/browser/install'({ context }) {
    void logErrors(async () => (await context.installBrowser()) && context.startBrowser())()
    return DONE
  },

  async 'POST /api/browser/connect'({ context: { provideBrowser, agentsPort }, body: { kind, remove } }) {
    const agent = agentOf(kind)
    try {
      if (remove === true) {
        await disconnectBrowser(agent)
      } else {
        await connectBrowser(agent, await agentsPort())
        void logErrors(provideBrowser)()
      }
    } catch (error) {
      throw new Refused(messageOf(error))
    }
    return { ok: true, connected: browserConnected() }
  },

  /** Moves a tab to this change, whether or not it belonged to another one. */
  async 'POST /api/browser/move'({ context: { allTabs, setTabOwner }, change, body }) {
    const tab = textOrNone(body.tab)
    if (!change || !tab || !(await allTabs()).some(({ id }) => id === tab)) throw new Refused('No such tab.')
    setTabOwner(tab, realPath(change.path), true)
    return DONE
  },

  async 'POST /api/browser/new'({ context: { openTab, setTabOwner, browserStatus }, change, body }) {
    if (!change) throw new Refused('No such review.')
    const url = textOrNone(body.url)
    const id = await openTab(url && /^https?:\/\//.test(url) ? url : undefined)
    if (id === undefined) throw new Refused(whyClosed(await browserStatus()))
    setTabOwner(id, realPath(change.path), true)
    return { id }
  },

  async 'POST /api/browser/close'({ context, changeId, body }) {
    const tab = textOrNone(body.tab)
    if (!changeId || !tab || context.changeOfTab(tab) !== changeId) throw new Refused('Not this review’s tab.', 403)
    await context.closeTab(tab)
    return DONE
  },
} satisfies Routes

async function browserInfo(
  { browserStatus, tabsOf, agentsPort, agentAt }: EngineContext,
  changeId: string | undefined,
): Promise<BrowserInfo> {
  const [status, tabs, port] = await Promise.all([browserStatus(), tabsOf(changeId), agentsPort()])
  return {
    status,
    ...tabs,
    agentAt: agentAt(tabs.tabs),
    connected: browserConnected(),
    port,
    npx: findNpx() !== undefined,
  }
}

function whyClosed(status: BrowserStatus): string {
  const state =
    status.state !== 'missing'
      ? 'The browser isn’t running.'
      : status.installing
        ? 'The browser is still being installed.'
        : 'The browser isn’t installed. “Browser” above the map installs it.'
  return 'error' in status ? `${state} ${status.error}` : state
}
