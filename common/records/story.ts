import type { StoryWaiting } from './ai.ts'

/** What a change does and why, as a whole and file by file. */
export interface Story {
  /** After a failed write, "error" or "ready": either may still hold readable texts, so look at them and at `error`. */
  state: 'working' | 'ready' | 'error'
  /** The model that writes the summary. */
  model: string
  /** The model that writes the files' lines. Like `where`, missing before there is a first story. */
  fileModel?: string
  /** Who runs the models: "this Mac", a local server's host, "Quillo AI" or "OpenRouter". */
  where?: string
  summary?: string
  /** Only with words of people that back it, which `whySource` quotes. */
  why?: string
  whySource?: WhySource
  /** At most 3. */
  bullets?: StoryBullet[]
  /** When the summary was written, in milliseconds. */
  summaryAt?: number
  /** What the summary was written from, in words: "diff", "2 commits", "PR description", "agent chat". */
  inputs?: string[]
  /** The summary is about an earlier version of the change. */
  summaryStale?: true
  /** Only for a change too small for a summary: its first two code files. */
  smallFiles?: string[]
  /** Every changed file, in the order a request runs through them. */
  files: StoryFile[]
  /** What failed in the last write, as a sentence for the person. */
  error?: string
  /** Code files past the first 120, which get no line. */
  skipped?: number
  /** Only while a timer holds the next write. */
  waiting?: StoryWaiting
}

export interface StoryBullet {
  text: string
  /** The changed files it covers. */
  files: string[]
}

/** What a changed file turned out to be. Only "code" is described by a model. */
export type FileKind = 'deleted' | 'lockfile' | 'generated' | 'test' | 'comments' | 'imports' | 'formatting' | 'code'

/** One changed file of a story. */
export interface StoryFile {
  path: string
  /** The file's node on the map. */
  id: string
  kind: FileKind
  /** The line that stands for a model's; every kind but "code" and "deleted" has one. */
  fixed?: string
  /** What the file is. */
  role?: string
  /** What changed in it. */
  change?: string
  /** Why it changed, resting on either `source` or `whyLink`. */
  why?: string
  source?: WhySource
  /** Another changed file, whose diff shows the reason. */
  whyLink?: string
  /** In milliseconds. */
  writtenAt?: number
  /** The texts are about an earlier diff of the file. */
  stale?: true
  /** The last write gave no line for it. */
  failed?: true
  /** Only while the story is being written; `ahead` counts the files that come first. */
  pending?: { state: 'writing' } | { state: 'queued'; ahead: number }
  affects: AffectedItem[]
}

/** Where people wrote down a reason. */
export interface WhySource {
  kind: 'commit' | 'pr' | 'chat'
  /** The commit's id, short or long. */
  ref?: string
  /** Their exact words. */
  quote: string
}

/** Something that a change to a file reaches. */
export interface AffectedItem {
  /** Its node on the map. */
  id: string
  label: string
  /** False for callers of callers. */
  direct: boolean
  kind: 'entry' | 'file' | 'effect'
}

/** The answer of `/api/story` while AI is on. A story not yet begun has no files. */
export type StoryReply = Story
