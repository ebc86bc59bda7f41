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
import { Refused } from '../../base/refused.ts'
import { findNpx } from '../../browser/program/find-shell.ts'
import type { EngineContext } from '../context/context.ts'
import { logErrors } from '../context/log-errors.ts'
import { agentOf } from '../requests/agent-of.ts'
import { DONE, type Routes } from '../requests/route.ts'

/** The agents' browser, its tabs, and the agents that are connected to it. */
export const browserRoutes = {
  'GET /api/browser': ({ engine, changeId }) => browserInfo(engine, changeId),

  'GET /api/browser/preview': async ({ engine, query }) =>
    previewBrowser(agentOf(query.kind), await engine.browser.agentsPort()),

  async 'GET /api/browser/prompt'({ engine, query }) {
    await shareNpmSettings()
    return { prompt: browserPrompt(agentOf(query.kind), await engine.browser.agentsPort()) }
  },

  'POST /api/browser/start': async ({ engine }) => ({ status: await engine.browser.startBrowser() }),

  async 'POST /api/browser/stop'({ engine }) {
    await engine.browser.stopBrowser()
    return DONE
  },

  'POST /api/browser/install'({ engine }) {
    void logErrors(async () => (await engine.browser.installBrowser()) && engine.browser.startBrowser())()
    return DONE
  },

  async 'POST /api/browser/connect'({ engine: { browser }, body: { kind, remove } }) {
    const agent = agentOf(kind)
    try {
      if (remove === true) {
        await disconnectBrowser(agent)
      } else {
        await connectBrowser(agent, await browser.agentsPort())
        void logErrors(browser.provideBrowser)()
      }
    } catch (error) {
      throw new Refused(messageOf(error))
    }
    return { ok: true, connected: browserConnected() }
  },

  /** Moves a tab to this change, whether or not it belonged to another one. */
  async 'POST /api/browser/move'({ engine: { browser }, change, body }) {
    const tab = textOrNone(body.tab)
    if (!change || !tab || !(await browser.allTabs()).some(({ id }) => id === tab)) throw new Refused('No such tab.')
    browser.setTabOwner(tab, realPath(change.path), true)
    return DONE
  },

  async 'POST /api/browser/new'({ engine: { browser }, change, body }) {
    if (!change) throw new Refused('No such review.')
    const url = textOrNone(body.url)
    const id = await browser.openTab(url && /^https?:\/\//.test(url) ? url : undefined)
    if (id === undefined) throw new Refused(whyClosed(await browser.browserStatus()))
    browser.setTabOwner(id, realPath(change.path), true)
    return { id }
  },

  async 'POST /api/browser/close'({ engine, changeId, body }) {
    const tab = textOrNone(body.tab)
    if (!changeId || !tab || engine.browser.changeOfTab(tab) !== changeId)
      throw new Refused('Not this review’s tab.', 403)
    await engine.browser.closeTab(tab)
    return DONE
  },
} satisfies Routes

async function browserInfo(
  { browser: { browserStatus, tabsOf, agentsPort, agentAt } }: EngineContext,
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
