import type { Analysis } from '../../../common/records/analysis.ts'
import type { Html } from '../../kit/markup/html.ts'
import type { Severity } from '../../kit/pieces/icons.ts'
import { OP_MEANS } from '../../kit/pieces/vocabulary.ts'
import type { Status, StoryNow } from './status.ts'

/** Content of the strip. `l1` and `l2` are Markdown. */
export interface StripModel {
  /** Identifies the subject: "pr" (the change), "file:" and a path, "issue:" and a key, "group", or a node id. */
  key: string
  /** Shown before the first line. */
  subject?: string
  subjectTip?: string
  /** Whether the subject is code. */
  mono?: boolean
  /** Whether the subject is obvious. It is only included in copied text then. */
  silent?: boolean
  sev?: Severity
  /** Position of the file in review order, starting at 1. */
  stepper?: { at: number; of: number }
  l1: string
  l1Muted?: boolean
  label2?: string
  l2?: string
  l2Muted?: boolean
  /** The second line as HTML, if `l2` is missing. */
  l2Html?: Html
  /** Where the reason in the second line comes from. */
  source?: Html
  /** Path of the file whose reason can be requested. */
  ask?: string
  /** Shown at the end of the second line. */
  aside?: Html
  status?: Status
  /** Whether the lines describe an earlier version. */
  stale?: boolean
  staleTip?: string
  /** Shown in a popover below the strip. */
  more?: Html
  /** Tooltip that names the model, and where the code was sent. */
  writer?: string
  /** Whether other files are described first. */
  queued?: boolean
}

/** The reason for a file's change that a model has inferred. It isn't part of the story. */
export type FileWhy =
  { state: 'loading' | 'none' } | { state: 'ready'; text: string } | { state: 'error'; error: string }

/** Input for a `StripModel`. */
export interface StripFacts extends StoryNow {
  analysis: Analysis
  /** Paths of the changed files in review order. */
  order: readonly string[]
  /** Whether a walkthrough is open. */
  walking: boolean
  /** Positions on the map, by node id. */
  positions: ReadonlyMap<string, { y: number }>
  /** Counts of the whole change. */
  issues: { bad: number; warn: number }
  openComments: number
  /** Hint that AI texts are off. */
  nudge?: Html
  /** Returns when the line about a file was updated, or the summary for "". */
  renewedAt(path: string): number | undefined
  fileWhy(path: string): FileWhy | undefined
}

/** Explains the word "op" if the facts contain it. */
export const factsTip = (facts: string) => (/\d (new )?ops?\b/.test(facts) ? `${facts}\nAn op is ${OP_MEANS}` : facts)

/** Skips missing facts. */
export const joined = (facts: readonly (string | undefined | false)[]) => facts.filter(Boolean).join(' · ')
