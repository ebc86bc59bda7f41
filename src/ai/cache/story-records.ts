import type { StoryBullet, WhySource } from '../../../common/records/story.ts'

/** What was written about one file's diff. */
export interface StoryLine {
  role: string
  change: string
  /** Empty unless `source` or `whyLink` backs it. */
  why: string
  source?: WhySource
  whyLink?: string
  /** In milliseconds. */
  at: number
}

/** What a file is. Every worktree shares it, for as long as the file's exports stay as they are. */
export interface StoryRole {
  role: string
  /** Stands for the exports in the diff it was written from. */
  sig: string
}

export interface StorySummary {
  /** What it was written from, in words. */
  inputs: string[]
  summary: string
  why?: string
  whySource?: WhySource
  bullets?: StoryBullet[]
  /** In milliseconds. */
  at: number
}
