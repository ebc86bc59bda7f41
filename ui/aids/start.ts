import { exportedPage } from '../core/state.ts'
import { startAccount } from './account/account-sheet.ts'
import { startAi } from './ai-source/ai-sheet.ts'
import { startBrowserView } from './browser/view.ts'
import { followStripTarget, startExplain } from './explain/explain.ts'
import { startFeedback } from './feedback/feedback.ts'
import { startFixtures } from './fixtures/fixtures-page.ts'
import { startImpacts } from './impacts/impact-view.ts'
import { startNotes } from './notes/annotator.ts'
import { startRisks } from './risks/start.ts'
import { startSettings } from './settings/settings.ts'
import { startAgentRows } from './setup/agent-rows.ts'
import { startSetupInfo } from './setup/setup-info.ts'
import { startSetup } from './setup/setup-sheet.ts'
import { startAnnouncing } from './story/announce.ts'
import { startStory } from './story/store.ts'
import { startStrip } from './story/strip.ts'
import { startWalks } from './walks/start.ts'

/** Puts what helps to read a change in place, and settings and setup. */
export function startAids(): void {
  startSetupInfo()
  startImpacts()
  startStrip(followStripTarget)
  if (exportedPage) return
  startAccount()
  startFeedback()
  startFixtures()
  startBrowserView()
  startNotes()
  startStory()
  startAnnouncing()
  startExplain()
  startRisks()
  startWalks()
  startAgentRows()
  startSetup()
  startAi()
  startSettings()
}
