import { exportedPage } from '../core/state/state.ts'
import { startAi } from './ai-source/ai-sheet.ts'
import { startBrowserView } from './browser/view.ts'
import { followStripTarget, startExplain } from './explain/explain.ts'
import { type HigherLayers, higherLayers } from './higher-layers.ts'
import { noteOverlay, startNotes } from './notes/annotator.ts'
import { openSettings, startSettings } from './settings/settings.ts'
import { startAgentRows } from './setup/agents/agent-rows.ts'
import { startSetup } from './setup/start.ts'
import { startAnnouncing } from './story/announce.ts'
import { loadStory } from './story/store.ts'
import { startStrip } from './story/strip.ts'
import { startRisks } from './verdicts/start.ts'
import { startWalks } from './walks/start.ts'
import { resumeWalkthrough } from './walks/walking/opening.ts'

/** Starts the reading aids, settings and setup. */
export function startAids(shell: HigherLayers): void {
  Object.assign(higherLayers, shell)
  startStrip(followStripTarget)
  if (exportedPage) return
  startBrowserView(noteOverlay)
  startNotes()
  startAnnouncing()
  startExplain()
  startRisks()
  startWalks()
  startAgentRows()
  startSetup()
  startAi({
    openSettings,
    async writeAgain(changeId, retry) {
      await loadStory(changeId, retry)
      resumeWalkthrough()
    },
  })
  startSettings()
}
