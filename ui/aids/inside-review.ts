import type { HigherLayers } from '../review/higher-layers.ts'
import { openAiSheet } from './ai-source/ai-sheet.ts'
import { refreshBrowser } from './browser/refresh.ts'
import { agentBrowsing } from './browser/stream/tabs.ts'
import { renderImpactDetail } from './impacts/impact-view.ts'
import { notesState } from './notes/state.ts'
import { trayHtml, trayTitle } from './notes/tray.ts'
import { renderMustRisks, renderNotAProblem, renderWorthChecking, riskCardsForFile } from './risks/risk-cards.ts'
import { openSetup } from './setup/setup-sheet.ts'
import { renderCommentWalkStep } from './walks/views/comment-walk.ts'
import { commentWalkLinkHtml } from './walks/views/comment-walk-menu.ts'
import { stepMarkHtml, userStepMarkHtml } from './walks/views/step-marks.ts'
import { renderWalkHeader } from './walks/views/walk-header.ts'
import { renderWalkHero, walkthroughTabTitle } from './walks/views/walk-pages.ts'
import { fitRoutes } from './walks/views/walk-route.ts'
import { renderWalkTile } from './walks/views/walk-tile.ts'
import { leaveWalkthrough } from './walks/walking/leaving.ts'
import { openWalkthrough } from './walks/walking/opening.ts'
import { goToStep } from './walks/walking/steps.ts'

/** Views and actions that the reading aids add to the map, the pane and the diff. */
export const insideReview = {
  openSetup,
  openAiSheet,
  renderImpactDetail,
  renderMustRisks,
  renderWorthChecking,
  renderNotAProblem,
  riskCardsForFile,
  openWalkthrough,
  leaveWalkthrough,
  goToStep,
  renderWalkTile,
  walkthroughTabTitle,
  renderWalkHeader,
  renderWalkHero,
  renderCommentWalkStep,
  stepMarkHtml,
  userStepMarkHtml,
  commentWalkLinkHtml,
  fitRoutes,
  agentBrowsing,
  refreshBrowser,
  noteTray: { on: () => notesState.isOn, trayTitle, count: () => notesState.drafts.length, trayHtml },
} satisfies Partial<HigherLayers>
