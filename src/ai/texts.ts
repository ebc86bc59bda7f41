import { createRiskReviews, type RiskNeeds, type RiskReviews } from './risk-reviews.ts'
import { createStories, type Stories, type StoryNeeds } from './stories.ts'
import type { StoryDelays } from './story-schedule.ts'
import { createWriterOptions, type WriterOptions } from './write-options.ts'
import { createWriteRuns, type WriteRuns } from './write-runs.ts'

/** The engine's part that has stories, walkthroughs and risks written. */
export interface AiTexts extends WriterOptions, RiskReviews, Stories, WriteRuns {}

export interface AiTextsOptions {
  storyDelays?: Partial<StoryDelays>
  /** How long a change and its agents must have been quiet before its risks are written. */
  riskIdleMs?: number
}

export function createAiTexts(host: StoryNeeds & RiskNeeds, options: AiTextsOptions = {}): AiTexts {
  const writerOptions = createWriterOptions(host.ws)
  return {
    ...writerOptions,
    ...createStories(host, writerOptions, options.storyDelays),
    ...createRiskReviews(host, writerOptions, options.riskIdleMs),
    ...createWriteRuns(),
  }
}
