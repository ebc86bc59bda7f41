import type { ServerResponse } from 'node:http'
import { homedir } from 'node:os'
import { basename } from 'node:path'
import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import { RUNNER_NAME } from '../../../common/model-servers.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { EditorChoice, EngineConfig, LocalModel } from '../../../common/records/settings.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import {
  agentsPresent,
  hooksInstalled,
  installHooks,
  previewHooks,
  uninstallHooks,
} from '../../agents/connect/connect-hooks.ts'
import { hooksPrompt, setupPrompt } from '../../agents/connect/connect-prompts.ts'
import { findLocalServers, testLocal, validBaseUrl } from '../../ai/models/local-models.ts'
import { aiIsOff, devSettings, hostedSettings, localChoice } from '../../ai/models/model-settings.ts'
import { home } from '../../base/state/home.ts'
import { readConfig, updateConfig } from '../../base/state/settings.ts'
import { BROWSER_PORT } from '../../browser/agents-browser.ts'
import type { EngineContext } from '../context/context.ts'
import { forAgent } from '../requests/for-agent.ts'
import { type Body, body, json, oneOf, str } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

const EDITORS: readonly EditorChoice[] = ['cursor', 'code', 'zed', 'system']
const RUNNERS = Object.keys(RUNNER_NAME) as LocalModel['runner'][]

/** Setup and settings: what is connected, what the person prefers, and who writes the AI texts. */
export const setupRoutes: RouteGroup = async ({ context, request, response, url }) => {
  const query = (name: string) => url.searchParams.get(name) ?? ''
  const kinds = (name: string) => oneOfEach(AGENT_KINDS, query(name).split(','))
  switch (url.pathname) {
    case '/api/setup':
      return json(response, setupInfo(context))
    case '/api/setup/prompt': {
      const prompt = setupPrompt(kinds('hooks'), kinds('browser'), BROWSER_PORT, kinds('found'))
      return json(response, { prompt })
    }
    case '/api/hooks/prompt':
      return forAgent(response, query('kind'), (kind) => ({ prompt: hooksPrompt(kind) }))
    case '/api/hooks/preview':
      return forAgent(response, query('kind'), previewHooks)
    case '/api/ai/local':
      return json(response, { servers: await findLocalServers(query('custom'), savedServer()) })
  }
  if (request.method !== 'POST') return NEXT
  switch (url.pathname) {
    case '/api/settings':
      savePreferences(context, await body(request))
      return json(response, { ok: true })
    case '/api/hooks': {
      const { kind, remove } = await body(request)
      return forAgent(response, kind, (agent) => connect(context, agent, remove !== true))
    }
    case '/api/ai':
      return chooseAi(context, response, await body(request))
    default:
      return NEXT
  }
}

const oneOfEach = <T extends string>(known: readonly T[], values: readonly string[]): T[] =>
  values.flatMap((value) => oneOf(known, value) ?? [])

function connect({ usage }: EngineContext, kind: AgentKind, on: boolean): { file: string } {
  const result = on ? installHooks(kind) : uninstallHooks(kind)
  usage.capture(on ? 'agent connected' : 'agent disconnected', { agent: kind })
  return result
}

function setupInfo({ ws }: EngineContext): SetupInfo {
  const { prefs, editor = 'auto', usageOff } = readConfig()
  const [present, connected, local] = [agentsPresent(), hooksInstalled(), localChoice()]
  const hosted = hostedSettings() ?? devSettings()
  const work = ws.list()
  return {
    repos: ws.repos.map((path) => ({
      path,
      name: basename(path),
      worktrees: work.filter(({ repoPath }) => repoPath === path).length,
    })),
    agents: AGENT_KINDS.map((kind) => ({ kind, present: present[kind], connected: connected[kind] })),
    hosted: hosted ? { model: hosted.model, fileModel: hosted.fileModel } : null,
    aiOn: !aiIsOff(),
    local: local && { ...local, fileModel: local.fileModel ?? local.model },
    prefs: {
      notifications: prefs?.notifications !== false,
      badge: prefs?.badge !== false,
      editor,
      usage: !usageOff,
    },
    home: home(),
    userHome: homedir(),
  }
}

function savePreferences(context: EngineContext, wishes: Body): void {
  const wasOff = aiIsOff()
  updateConfig((config) => withPreferences(config, wishes))
  const isOff = aiIsOff()
  if (wasOff === isOff) return
  context.usage.capture(isOff ? 'ai turned off' : 'ai turned on')
  if (!isOff) context.queueStories()
}

/** The settings with what the page sent; a member of another kind than it should be changes nothing. */
export function withPreferences(config: EngineConfig, wishes: Body): EngineConfig {
  const { notifications, badge, ai, usage, editor } = wishes
  return {
    ...config,
    prefs: {
      ...config.prefs,
      ...(typeof notifications === 'boolean' && { notifications }),
      ...(typeof badge === 'boolean' && { badge }),
    },
    // Only what differs from the default is written.
    aiOff: typeof ai === 'boolean' ? offUnless(ai) : config.aiOff,
    usageOff: typeof usage === 'boolean' ? offUnless(usage) : config.usageOff,
    editor: editor === 'auto' ? undefined : (oneOf(EDITORS, editor) ?? config.editor),
  }
}

const offUnless = (on: boolean) => (on ? undefined : true)

/** The address of the person's own server, which no look at the usual ports finds. */
function savedServer(): string {
  const choice = localChoice()
  return choice?.runner === 'custom' ? choice.baseUrl : ''
}

async function chooseAi(context: EngineContext, response: ServerResponse, wish: Body): Promise<void> {
  // The hosted service went by the second name in earlier versions.
  if (wish.provider === 'hosted' || wish.provider === 'openrouter') {
    updateConfig((config) => ({ ...config, ai: { provider: 'hosted' } }))
    context.queueStories()
    return json(response, { ok: true })
  }
  const choice = localModel(wish)
  if (!choice) return json(response, { error: 'Pick a server and a model.' }, 400)
  // It may take minutes, and the person may change other settings meanwhile.
  const answer = await testLocal(choice)
  if (!answer.ok) return json(response, { error: answer.error }, 502)
  updateConfig((config) => ({ ...config, ai: { provider: 'local', ...choice } }))
  context.queueStories()
  json(response, { ok: true, ms: answer.ms })
}

function localModel(wish: Body): LocalModel | undefined {
  const text = (value: unknown) => str(value)?.trim() ?? ''
  const runner = oneOf(RUNNERS, wish.runner)
  const [baseUrl, model] = [text(wish.baseUrl), text(wish.model)]
  if (!runner || !validBaseUrl(baseUrl) || !model) return undefined
  return { runner, baseUrl, model, fileModel: text(wish.fileModel) || model }
}
