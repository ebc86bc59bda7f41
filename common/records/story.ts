import type { StoryWaiting } from './ai.ts'

/** A summary of a change and its reason, with a line about each file. */
export interface Story {
  /** After a failure, this is "error" or "ready". Both can come with older texts, so check `error` as well. */
  state: 'working' | 'ready' | 'error'
  /** The model for the summary. */
  model: string
  /** The model for the lines about files. Like `where`, absent before the first story. */
  fileModel?: string
  /** Where the models run: "this Mac", a local server's host, "Quillo AI" or "OpenRouter". */
  where?: string
  summary?: string
  /** Only set if a commit message, the pull request or the chat supports it. `whySource` is the quote. */
  why?: string
  whySource?: WhySource
  /** At most 3. */
  bullets?: StoryBullet[]
  /** When the summary was written, in milliseconds. */
  summaryAt?: number
  /** The sources of the summary: "diff", "2 commits", "PR description", "agent chat". */
  inputs?: string[]
  /** The summary is about an earlier version of the change. */
  summaryStale?: true
  /** The first two code files, if the change is too small for a summary. */
  smallFiles?: string[]
  /** All changed files, in the order in which a request runs through them. */
  files: StoryFile[]
  /** The last error, as a sentence for the user. */
  error?: string
  /** The number of code files after the first 120. They get no line. */
  skipped?: number
  /** Only set while a timer delays the next update. */
  waiting?: StoryWaiting
}

export interface StoryBullet {
  text: string
  /** The changed files that the bullet is about. */
  files: string[]
}

/** The kind of a file's change. Models describe only "code". */
export type FileKind = 'deleted' | 'lockfile' | 'generated' | 'test' | 'comments' | 'imports' | 'formatting' | 'code'

export interface StoryFile {
  path: string
  /** The id of the file's map node. */
  id: string
  kind: FileKind
  /** A fixed text instead of one by a model. Set for every kind but "code" and "deleted". */
  fixed?: string
  /** The purpose of the file. */
  role?: string
  change?: string
  /** Why it has changed. Supported by either `source` or `whyLink`. */
  why?: string
  source?: WhySource
  /** Another changed file whose diff shows the reason. */
  whyLink?: string
  /** In milliseconds. */
  writtenAt?: number
  /** The texts are about an earlier diff of the file. */
  stale?: true
  /** The last attempt to write a line failed. */
  failed?: true
  /** Only set while the story is being written. `ahead` is the number of files that come first. */
  pending?: { state: 'writing' } | { state: 'queued'; ahead: number }
  affects: AffectedItem[]
}

/** A quote that explains the reason. */
export interface WhySource {
  kind: 'commit' | 'pr' | 'chat'
  /** The commit id, short or full. */
  ref?: string
  quote: string
}

/** Something that a file's change affects. */
export interface AffectedItem {
  /** The id of its map node. */
  id: string
  label: string
  /** False if it is only affected through other files. */
  direct: boolean
  kind: 'entry' | 'file' | 'effect'
}

/** The reply of `/api/story` while AI is on. `files` is empty before the first story. */
export type StoryReply = Story
