import { aidsState } from '../../core/aids-state.ts'
import { closeLayer, isOpen, toggleLayer } from '../../core/layers.ts'
import { fill, ports } from '../../core/ports.ts'
import { renderAll, setView } from '../../core/redraw.ts'
import { reviewState } from '../../core/review-state.ts'
import { exportedPage, pageState } from '../../core/state.ts'
import { tourState, walkKey, walkthroughCache } from '../../core/walk-model.ts'
import { on } from '../../kit/events.ts'
import { gotoAttention } from '../../review/model/attention.ts'
import { openFileAt, setSelectionPath } from '../../review/model/selection.ts'
import { openThread, startReply } from '../../review/talk/card-controls.ts'
import { askAgent } from '../story/ask-agent.ts'
import { renderCommentWalkStep } from './comment-walk.ts'
import { commentWalkLinkHtml, hasCommentWalks, switchMenu } from './comment-walk-menu.ts'
import { fetchShares, startSharing } from './share-sheet.ts'
import { walkState } from './state.ts'
import { stepMarkHtml, userStepMarkHtml } from './step-marks.ts'
import { renderWalkHeader } from './walk-header.ts'
import { drawPane, loadWalkPlan } from './walk-loader.ts'
import { renderWalkHero, walkthroughTabTitle } from './walk-pages.ts'
import { fitRoutes } from './walk-route.ts'
import { renderWalkTile } from './walk-tile.ts'
import {
  aboutStep,
  askAgentAboutStep,
  checkTour,
  closeTour,
  commentOnStep,
  goToStep,
  leaveWalkthrough,
  openWalkthrough,
  resumeWalkthrough,
  showParts,
  splitChange,
  stepToOtherFile,
  writeWalkthrough,
} from './walkthrough.ts'

/** Puts walkthroughs in place. A saved page has none: nobody is there to write them. */
export function startWalks(): void {
  if (exportedPage) return
  setView('walk', checkTour)
  startSharing()
  fill('aids', {
    fetchShares,
    openWalkthrough: (walk, options) => void openWalkthrough(walk, options),
    leaveWalkthrough,
    resumeWalkthrough,
    goToStep,
    stepToOtherFile,
    commentOnStep,
    askAgentAboutStep,
    hasCommentWalks,
    toggleWalkSwitch: () => toggleLayer(switchMenu),
    renderWalkTile,
    walkthroughTabTitle,
    renderWalkHeader,
    renderWalkHero,
    renderCommentWalkStep,
    stepMarkHtml,
    userStepMarkHtml,
    commentWalkLinkHtml,
    fitRoutes,
  })
  Object.assign(ports.aids.closing, {
    walkMenu: { isOpen: () => isOpen(switchMenu), close: () => closeLayer(switchMenu) },
    walk: { isOpen: () => tourState.tour !== null, close: closeStep },
  })

  const stepBy = (steps: number) => () => goToStep(tourState.tour!.step + steps)
  const clicks: Record<string, () => void> = {
    '#tourGo': () => void openWalkthrough(undefined, { start: true }),
    '#tileAiOn': () => ports.aids.turnAiOn(),
    ':is(#tourParts, #pane [data-rparts])': showParts,
    '#tourSplit': () => void splitChange(),
    '#tourResplit': splitAgain,
    ':is(#tourWrite, #tourRewrite)': () => void writeWalkthrough(),
    '#tourAi': () => (aidsState.aiDisabled ? ports.aids.turnAiOn() : ports.aids.openAiSheet()),
    ':is(#tourStart, #tourRestart)': () => goToStep(1),
    '#tourPrev': stepBy(-1),
    '#tourNext': stepBy(1),
    '#tourExit': leaveWalkthrough,
    '#tourMore': () => {
      walkState.tourMore = true
      drawPane()
    },
    '#tourQuestion': () => askAgent('About the walkthrough: '),
    '#tourIssues': () => {
      closeTour()
      gotoAttention(1)
    },
    '#tourAsks': () => showOverview(null),
    '#tourOpenComments': () => showOverview('comments'),
    '#tourComment': commentOnStep,
    '#tourSwitch': () => toggleLayer(switchMenu),
    '#subWhole': () => void openWalkthrough(),
    '#subReply': () => withComment(startReply),
    '#subThread': () => withComment(() => {}),
    '#subRetry': () => {
      walkthroughCache.delete(walkKey())
      void writeWalkthrough()
    },
  }
  for (const [match, run] of Object.entries(clicks)) on('click', match, run)
  on('click', '#pane [data-part]', ({ dataset }) => {
    void openWalkthrough(undefined, { start: true, part: Number(dataset.part) })
  })
  on('click', '#pane [data-walk-step]', ({ dataset }) => goToStep(Number(dataset.walkStep)))
  on('click', '#pane [data-wask]', ({ dataset }) => askAgent(aboutStep(dataset.wask!)))
  on('click', '#walkMenu [data-switch]', ({ dataset }) => {
    const { switch: id, at } = dataset
    closeLayer(switchMenu)
    void openWalkthrough(id ? { id, at: at! } : undefined)
  })
  on('click', '#pane [data-wfile]', ({ dataset }) => {
    closeTour()
    openFileAt(dataset.wfile!, Number(dataset.line) || undefined, { compose: false })
  })
  on('click', '[data-cwalk]', ({ dataset }) => {
    if (aidsState.storyOff) ports.aids.openAiSheet()
    else void openWalkthrough({ id: dataset.cwalk!, at: dataset.at! })
  })
}

/** Folds the text that was unfolded; leaves the walkthrough with the next press. */
function closeStep(): void {
  if (!walkState.tourMore) {
    leaveWalkthrough()
    return
  }
  walkState.tourMore = false
  drawPane()
}

function showOverview(homeFilter: 'comments' | null): void {
  closeTour()
  setSelectionPath([])
  reviewState.homeFilter = homeFilter
  renderAll()
}

/** Shows the conversation that the walkthrough's answer belongs to. */
function withComment(run: (id: string) => void): void {
  const { id } = tourState.tour!.sub!
  closeTour()
  openThread(id)
  run(id)
}

/** The parts that come are others: what is known of the last ones is forgotten. */
function splitAgain(): void {
  const change = pageState.cur!
  for (const known of [walkthroughCache, walkState.stepPerWalk]) {
    for (const key of known.keys()) if (key.startsWith(`${change}|part|`)) known.delete(key)
  }
  void loadWalkPlan(change, { go: true, force: true })
}
