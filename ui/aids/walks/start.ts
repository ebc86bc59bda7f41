import { followLines } from '../../core/change/lines-now.ts'
import { closeLayer, toggleLayer } from '../../core/layers/layers.ts'
import { followRisks } from '../../core/risk-model.ts'
import { aidsState } from '../../core/state/aids-state.ts'
import { onReplaced } from '../../core/state/per-change.ts'
import { renderAll, setView } from '../../core/state/redraw.ts'
import { reviewState } from '../../core/state/review-state.ts'
import { pageState } from '../../core/state/state.ts'
import { followWalks, tourState, walkKey, walkPlanCache, walkthroughCache } from '../../core/walk-model.ts'
import { on } from '../../kit/events.ts'
import { gotoAttention } from '../../review/attention/attention.ts'
import { openFileAt, setSelectionPath } from '../../review/model/selection.ts'
import { openThread, startReply } from '../../review/talk/card-controls.ts'
import { openAiSheet } from '../ai-source/ai-sheet.ts'
import { turnAiOn } from '../ai-source/ai-source.ts'
import { startSharing } from './share/share-sheet.ts'
import { switchMenu } from './views/comment-walk-menu.ts'
import { aboutStep, askAgent, commentOnStep } from './walking/ask-agent.ts'
import { checkTour } from './walking/following.ts'
import { closeTour, leaveWalkthrough } from './walking/leaving.ts'
import { openWalkthrough, showParts, splitChange, writeWalkthrough } from './walking/opening.ts'
import { walkState } from './walking/state.ts'
import { followShownStep, goToStep } from './walking/steps.ts'
import { addWhyToWalk, narrateStep, removeUserStep } from './walking/walk-edits.ts'
import { drawPane, loadWalkPlan } from './walking/walk-loader.ts'

export function startWalks(): void {
  onReplaced(forgetWalks)
  setView('walk', checkTour)
  for (const run of [followWalks, followRisks, followShownStep]) followLines(run)
  startSharing()

  const stepBy = (steps: number) => () => goToStep(tourState.tour!.step + steps)
  const clicks: Record<string, () => void> = {
    '#tourGo': () => void openWalkthrough(undefined, { start: true }),
    '#tileAiOn': () => void turnAiOn(),
    ':is(#tourParts, #pane [data-rparts])': showParts,
    '#tourSplit': () => void splitChange(),
    '#tourResplit': splitAgain,
    ':is(#tourWrite, #tourRewrite)': () => void writeWalkthrough(),
    '#tourAi': () => (aidsState.aiDisabled ? turnAiOn() : openAiSheet()),
    ':is(#tourStart, #tourRestart)': () => goToStep(1),
    '#tourPrev': stepBy(-1),
    '#tourNext': stepBy(1),
    '#tourExit': leaveWalkthrough,
    '#tourMore': () => {
      walkState.tourMore = true
      drawPane()
    },
    '#walkFiles': () => {
      walkState.allFiles = walkKey()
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
  on('click', '#pane [data-whyadd]', ({ dataset }) => void addWhyToWalk(dataset.whyadd!))
  on('click', '#tourExplainAreas', () => void narrateStep())
  on('click', '#tourRemove', () => void removeUserStep())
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
    if (aidsState.storyOff) openAiSheet()
    else void openWalkthrough({ id: dataset.cwalk!, at: dataset.at! })
  })
}

function showOverview(homeFilter: 'comments' | null): void {
  closeTour()
  setSelectionPath([])
  reviewState.homeFilter = homeFilter
  renderAll()
}

/** Opens the comment that the walkthrough belongs to, and passes its id to `run`. */
function withComment(run: (id: string) => void): void {
  const { id } = tourState.tour!.sub!
  closeTour()
  openThread(id)
  run(id)
}

/** The next change in a worktree has the same id, but other walkthroughs. */
function forgetWalks(changeId: string): void {
  if (tourState.tour?.at === changeId) closeTour()
  const { stepPerWalk, finishReported, finishShown, commentWalkLists } = walkState
  for (const known of [walkthroughCache, walkPlanCache, stepPerWalk, finishReported, finishShown, commentWalkLists]) {
    for (const key of known.keys()) if (key === changeId || key.startsWith(`${changeId}|`)) known.delete(key)
  }
}

/** Splits the change again. The walkthroughs of the previous parts become invalid. */
function splitAgain(): void {
  const changeId = pageState.openId!
  for (const known of [walkthroughCache, walkState.stepPerWalk]) {
    for (const key of known.keys()) if (key.startsWith(`${changeId}|part|`)) known.delete(key)
  }
  void loadWalkPlan(changeId, { go: true, force: true })
}
