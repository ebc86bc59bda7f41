import { homedir } from 'node:os'
import { basename } from 'node:path'
import { AGENT_KINDS } from '../../../common/agent-kinds.ts'
import { OFFERED_EDITORS } from '../../../common/editors.ts'
import type { AgentKind } from '../../../common/records/agents.ts'
import type { EngineConfig } from '../../../common/records/settings.ts'
import type { SetupInfo } from '../../../common/records/setup.ts'
import {
  agentsPresent,
  hooksInstalled,
  installHooks,
  previewHooks,
  uninstallHooks,
} from '../../agents/connect/connect-hooks.ts'
import { hooksPrompt, setupPrompt } from '../../agents/connect/connect-prompts.ts'
import { shareNpmSettings } from '../../agents/connect/npm-settings.ts'
import { aiIsOff, devSettings, hostedSettings, localChoice, ownKey } from '../../ai/models/model-settings.ts'
import { home } from '../../base/state/home.ts'
import { readConfig, updateConfig } from '../../base/state/settings.ts'
import type { EngineContext } from '../context/context.ts'
import { agentOf } from '../requests/agent-of.ts'
import { oneOf } from '../requests/http.ts'
import { DONE, type Routes, type Sent } from '../requests/route.ts'

type SentPreferences = Sent<'POST /api/settings'>['body']

const EDITOR_CHOICES = [...OFFERED_EDITORS.map(({ command }) => command), 'system'] as const

/** Setup, agents' hooks and settings. */
export const setupRoutes = {
  'GET /api/setup': ({ engine }) => setupInfo(engine),

  async 'GET /api/setup/prompt'({ engine, query: { hooks, browser, found } }) {
    await shareNpmSettings()
    return {
      prompt: setupPrompt(agentsIn(hooks), agentsIn(browser), await engine.browser.agentsPort(), agentsIn(found)),
    }
  },

  'GET /api/hooks/prompt': ({ query }) => ({ prompt: hooksPrompt(agentOf(query.kind)) }),

  'GET /api/hooks/preview': ({ query }) => previewHooks(agentOf(query.kind)),

  'POST /api/hooks': ({ engine, body: { kind, remove } }) => connect(engine, agentOf(kind), remove !== true),

  'POST /api/settings'({ engine, body }) {
    savePreferences(engine, body)
    return DONE
  },
} satisfies Routes

const agentsIn = (kinds = ''): AgentKind[] => kinds.split(',').flatMap((kind) => oneOf(AGENT_KINDS, kind) ?? [])

function connect({ usage }: EngineContext, kind: AgentKind, on: boolean): { file: string } {
  const result = on ? installHooks(kind) : uninstallHooks(kind)
  usage.capture(on ? 'agent connected' : 'agent disconnected', { agent: kind })
  return result
}

function setupInfo({ tracker }: EngineContext): SetupInfo {
  const { prefs, editor = 'auto', usageOff } = readConfig()
  const [present, connected, local] = [agentsPresent(), hooksInstalled(), localChoice()]
  const hosted = devSettings() ?? hostedSettings()
  const work = tracker.list()
  return {
    repos: tracker.repos.map((path) => ({
      path,
      name: basename(path),
      worktrees: work.filter(({ repoPath }) => repoPath === path).length,
    })),
    agents: AGENT_KINDS.map((kind) => ({ kind, present: present[kind], connected: connected[kind] })),
    hosted: hosted ? { model: hosted.model, fileModel: hosted.fileModel } : null,
    ownKey: ownKey(),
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

function savePreferences(engine: EngineContext, input: SentPreferences): void {
  const wasOff = aiIsOff()
  updateConfig((config) => withPreferences(config, input))
  const isOff = aiIsOff()
  if (wasOff === isOff) return
  engine.usage.capture(isOff ? 'ai turned off' : 'ai turned on')
  engine.texts.queueStories()
}

/** Returns the settings with the page's changes. Values of a wrong type are ignored. */
export function withPreferences(config: EngineConfig, input: SentPreferences): EngineConfig {
  const { notifications, badge, ai, usage, editor } = input
  return {
    ...config,
    prefs: {
      ...config.prefs,
      ...(typeof notifications === 'boolean' && { notifications }),
      ...(typeof badge === 'boolean' && { badge }),
    },
    // Only values that differ from the default are stored.
    aiOff: typeof ai === 'boolean' ? offUnless(ai) : config.aiOff,
    usageOff: typeof usage === 'boolean' ? offUnless(usage) : config.usageOff,
    editor: editor === 'auto' ? undefined : (oneOf(EDITOR_CHOICES, editor) ?? config.editor),
  }
}

const offUnless = (on: boolean) => (on ? undefined : true)
