import type { StoryBullet, WhySource } from '../../../common/records/story.ts'

/** The texts about one file's diff. */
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

/** A description of a file. Shared by all worktrees, and valid until the file's exports change. */
export interface StoryRole {
  role: string
  /** Hash of the `export` lines in the diff that it was written from. */
  sig: string
}

export interface StorySummary {
  /** The sources of the summary, as shown on the page: for example, "2 commits". */
  inputs: string[]
  summary: string
  why?: string
  whySource?: WhySource
  bullets?: StoryBullet[]
  /** In milliseconds. */
  at: number
}
