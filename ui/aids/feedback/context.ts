import { engineUrl } from '../../../common/engine-api.ts'
import { isPublicModelName } from '../../../common/model-names.ts'
import type { AppInfo } from '../../../common/records/desktop.ts'
import type { FeedbackContext } from '../../../common/records/feedback.ts'
import { changeOpen, currentChange } from '../../core/change/changes.ts'
import { getJson } from '../../core/engine/requests.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { desktop, pageState, themeState } from '../../core/state/state.ts'
import { tourState } from '../../core/walk-model.ts'
import { selectedNode } from '../../review/model/selection.ts'
import { loadSetupInfo } from '../setup/setup-info.ts'
import { setupOpen } from '../setup/setup-sheet.ts'
import { feedbackState } from './state.ts'

const CHANNEL = 'beta'

let app: AppInfo | null = null
let ai: Pick<FeedbackContext, 'ai' | 'aiModel'> = {}

/** Loads facts about the app, the AI source and the account. If a request fails, the last known facts are kept. */
export async function loadFacts(): Promise<void> {
  const [account, info, facts] = await Promise.all([
    getJson(engineUrl('GET /api/account')).catch(() => null),
    loadSetupInfo(),
    desktop?.getApp?.().catch(() => null),
  ])
  if (account) {
    feedbackState.mode = !account.required ? 'none' : account.person ? 'ok' : 'signin'
    feedbackState.email = account.person?.email ?? ''
  }
  if (info) {
    const { aiOn, local, hosted } = info
    ai = !aiOn
      ? { ai: 'off' }
      : local
        ? { ai: 'local', ...(isPublicModelName(local.model) && { aiModel: local.model }) }
        : hosted
          ? { ai: 'hosted', aiModel: hosted.model }
          : {}
  }
  app = facts ?? app
}

/** Returns the context that is sent with the note. It must not contain anything from the repository. */
export function noteContext(): FeedbackContext {
  return {
    ...(app && { appVersion: app.version, arch: app.arch, osVersion: app.os }),
    channel: CHANNEL,
    windowW: innerWidth,
    windowH: innerHeight,
    ...placeNow(),
    ...ai,
    openedFrom: feedbackState.openedFrom,
  }
}

/** Describes what the user is looking at. */
function placeNow(): Partial<FeedbackContext> {
  const { theme } = themeState
  const dark = matchMedia('(prefers-color-scheme: dark)').matches
  const change = currentChange()
  const [agent] = change?.agents ?? []
  const view = viewNow()
  return {
    view,
    theme: theme === 'system' ? (dark ? 'dark' : 'light') : theme,
    ...(agent && { agent: agent.kind, agentState: agent.state }),
    ...((view === 'map' || view === 'browser') && {
      panel: tourState.tour ? 'walkthrough' : reviewState.agentTab ? 'agent' : pageState.tab,
      selection: selectionNow(),
      changeFiles: pageState.analysis!.files.length,
      analysis: change?.pending ? 'analyzing' : 'ready',
    }),
  }
}

function viewNow(): string {
  if (document.getElementById('settings')) return 'settings'
  if (setupOpen()) return 'setup'
  if (pageState.openId === 'atlas') return 'codebase'
  return changeOpen() ? aidsState.mainView : 'empty'
}

function selectionNow(): string | undefined {
  const node = selectedNode()
  if (node) return node.type === 'sink' ? node.sinkKind : node.type
  return pageState.target?.endLine ? 'lines' : undefined
}
