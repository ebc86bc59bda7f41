import type { Analysis } from '../../../common/records/analysis.ts'
import type { Html } from '../../kit/markup/html.ts'
import type { Severity } from '../../kit/pieces/icons.ts'
import { OP_MEANS } from '../../kit/pieces/vocabulary.ts'
import type { Status, StoryNow } from './status.ts'

/** What the strip says of its subject. `l1` and `l2` are markdown. */
export interface StripModel {
  /** Names the subject: "file:" and its path, "pr" for the change, a node's id, "issue:" and its key, or "group". */
  key: string
  /** Stands before the first line. */
  subject?: string
  subjectTip?: string
  /** The subject is code. */
  mono?: boolean
  /** The subject goes without saying: it heads only what is copied. */
  silent?: boolean
  sev?: Severity
  /** The file's place in review order, from 1. */
  stepper?: { at: number; of: number }
  l1: string
  l1Muted?: boolean
  label2?: string
  l2?: string
  l2Muted?: boolean
  /** The second line, where it is more than a text. */
  l2Html?: Html
  /** Where the reason on the second line comes from. */
  source?: Html
  /** The file whose reason can be asked for. */
  ask?: string
  /** Ends the second line. */
  aside?: Html
  status?: Status
  /** The lines were written for an earlier version. */
  stale?: boolean
  staleTip?: string
  /** Unfolds under the strip. */
  more?: Html
  /** Who wrote the first line, and where that was sent. */
  writer?: string
  /** Another file's line is written first. */
  queued?: boolean
}

/** What was found out about a file's reason, beside the story. */
export type FileWhy =
  { state: 'loading' | 'none' } | { state: 'ready'; text: string } | { state: 'error'; error: string }

/** What the strip's lines are made from. */
export interface StripFacts extends StoryNow {
  analysis: Analysis
  /** The changed files as they are reviewed. */
  order: readonly string[]
  /** A walkthrough leads from file to file. */
  walking: boolean
  /** Where boxes lie on the map, by node. */
  positions: ReadonlyMap<string, { y: number }>
  /** The change's. */
  issues: { bad: number; warn: number }
  openComments: number
  /** Tells that no AI writes, and what to do about it. */
  nudge?: Html
  /** When a line was brought up to date before the person's eyes; "" stands for the change's. */
  renewedAt(path: string): number | undefined
  fileWhy(path: string): FileWhy | undefined
}

/** The facts of a change, with what their words mean. */
export const factsTip = (facts: string) => (/\d (new )?ops?\b/.test(facts) ? `${facts}\nAn op is ${OP_MEANS}` : facts)

/** Facts on one line; what isn't there is left out. */
export const joined = (facts: readonly (string | undefined | false)[]) => facts.filter(Boolean).join(' · ')
