import { type ChangeOptions, createChangeOptions } from './change-options.ts'
import { createRiskReviews, type RiskNeeds, type RiskReviews } from './risk-reviews.ts'
import { createStories, type Stories, type StoryNeeds } from './stories.ts'
import type { StoryDelays } from './story-schedule.ts'
import { createWriteRuns, type WriteRuns } from './write-runs.ts'

/** Writes stories, walkthroughs and risks for the engine. */
export interface AiTexts
  extends Pick<ChangeOptions, 'writeOptions' | 'riskOptions'>,
    Omit<RiskReviews, 'keepRisks' | 'forgetRisks'>,
    Omit<Stories, 'forgetStory'>,
    WriteRuns {
  /** Called when new work appears in a folder, which may have had another change before. */
  onNewWork(id: string): void
}

export interface AiTextsOptions {
  storyDelays?: Partial<StoryDelays>
  /** How long a change and its agents must be idle before its risks are reviewed, in milliseconds. */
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
