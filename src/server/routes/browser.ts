import type { ServerResponse } from 'node:http'
import { textOrNone } from '../../../common/json-values.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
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
import { forAgent } from '../requests/for-agent.ts'
import { type Body, body, json } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

/** The agents' browser, its tabs, and the agents that are connected to it: `/api/browser` and `/api/browser/…`. */
export const browserRoutes: RouteGroup = async ({ context, request, response, url, changeId, change }) => {
  const kind = url.searchParams.get('kind')
  switch (url.pathname) {
    case '/api/browser':
      return json(response, await browserInfo(context, changeId))
    case '/api/browser/preview':
      return forAgent(response, kind, async (agent) => previewBrowser(agent, await context.agentsPort()))
    case '/api/browser/prompt':
      await shareNpmSettings()
      return forAgent(response, kind, async (agent) => ({ prompt: browserPrompt(agent, await context.agentsPort()) }))
  }
  if (request.method !== 'POST') return NEXT
  const worktree = change?.path && realPath(change.path)
  switch (url.pathname) {
    case '/api/browser/start':
      return json(response, { status: await context.startBrowser() })
    case '/api/browser/stop':
      await context.stopBrowser()
      return json(response, { ok: true })
    case '/api/browser/install':
      void logErrors(async () => (await context.installBrowser()) && context.startBrowser())()
      return json(response, { ok: true })
    case '/api/browser/connect':
      return connect(context, response, await body(request))
    case '/api/browser/move':
      return move(context, response, textOrNone((await body(request)).tab), worktree)
    case '/api/browser/new':
      return open(context, response, textOrNone((await body(request)).url), worktree)
    case '/api/browser/close': {
      const tab = textOrNone((await body(request)).tab)
      if (!changeId || !tab || context.changeOfTab(tab) !== changeId)
        return json(response, { error: 'Not this review’s tab.' }, 403)
      await context.closeTab(tab)
      return json(response, { ok: true })
    }
    default:
      return NEXT
  }
}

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

async function connect(
  { provideBrowser, agentsPort }: EngineContext,
  response: ServerResponse,
  { kind, remove }: Body,
): Promise<void> {
  const change = async (agent: AgentKind) => {
    if (remove === true) {
      await disconnectBrowser(agent)
    } else {
      await connectBrowser(agent, await agentsPort())
      void logErrors(provideBrowser)()
    }
    return { ok: true, connected: browserConnected() }
  }
  try {
    await forAgent(response, kind, change)
  } catch (error) {
    json(response, { error: messageOf(error) }, 400)
  }
}

/** Moves a tab to this change, whether or not it belonged to another one. */
async function move(
  { allTabs, setTabOwner }: EngineContext,
  response: ServerResponse,
  tab: string | undefined,
  worktree: string | undefined,
): Promise<void> {
  if (!worktree || !tab || !(await allTabs()).some(({ id }) => id === tab)) {
    return json(response, { error: 'No such tab.' }, 400)
  }
  setTabOwner(tab, worktree, true)
  json(response, { ok: true })
}

async function open(
  { openTab, setTabOwner, browserStatus }: EngineContext,
  response: ServerResponse,
  url: string | undefined,
  worktree: string | undefined,
): Promise<void> {
  if (!worktree) return json(response, { error: 'No such review.' }, 400)
  const id = await openTab(url && /^https?:\/\//.test(url) ? url : undefined)
  if (id === undefined) return json(response, { error: whyClosed(await browserStatus()) }, 400)
  setTabOwner(id, worktree, true)
  json(response, { id })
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
