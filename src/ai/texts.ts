import { type ChangeOptions, createChangeOptions } from './change-options.ts'
import { createRiskReviews, type RiskNeeds, type RiskReviews } from './risk-reviews.ts'
import { createStories, type Stories, type StoryNeeds } from './stories.ts'
import type { StoryDelays } from './story-schedule.ts'
import { createWriteRuns, type WriteRuns } from './write-runs.ts'

/** The engine's part that has stories, walkthroughs and risks written. */
export interface AiTexts extends ChangeOptions, RiskReviews, Stories, WriteRuns {
  /** New work appeared in a folder, which may have had another change before. */
  onNewWork(id: string): void
}

export interface AiTextsOptions {
  storyDelays?: Partial<StoryDelays>
  /** How long a change and its agents must have been quiet before its risks are written. */
  riskIdleMs?: number
}

export function createAiTexts(host: StoryNeeds & RiskNeeds, options: AiTextsOptions = {}): AiTexts {
  const changeOptions = createChangeOptions(host.tracker)
  const stories = createStories(host, changeOptions, options.storyDelays)
  const reviews = createRiskReviews(host, changeOptions, options.riskIdleMs)
  return {
    ...changeOptions,
    ...stories,
    ...reviews,
    ...createWriteRuns(),
    onAnalysis(event) {
      changeOptions.endOutdated()
      reviews.keepRisks(event.session)
      stories.onAnalysis(event)
    },
    onNewWork(id) {
      reviews.forgetRisks(id)
      stories.forgetStory(id)
    },
  }
}
