import type { StoryWaiting } from '../../common/records/ai.ts'
import type { Story } from '../../common/records/story.ts'

// Decides when a story is written, without side effects.

/** Delays before a story is written, in milliseconds. */
export interface StoryDelays {
  /** After an analysis while agents are attached, since they may continue editing. */
  settleMs: number
  /** After an analysis without agents. */
  quietMs: number
  /** Minimum time between two automatic stories of a change. */
  gapMs: number
}

export const STORY_DELAYS: StoryDelays = { settleMs: 90_000, quietMs: 60_000, gapMs: 120_000 }

export interface StoryAsk {
  /** Also writes the summary, not only the lines about files. */
  summarize?: boolean
  delayMs?: number
  /** The user requested it on the page. */
  manual?: boolean
  /** Writes everything again. */
  force?: boolean
}

export interface StoryState {
  now: number
  /** When the change's last timer fired; 0 if none did. */
  lastAuto: number
  gapMs: number
  /** Whether the story is for this version and these models. `summarized` is the same for its summary. */
  current: boolean
  summarized: boolean
  /** Older changes get a story only if the user requests it. */
  older: boolean
  /** Whether the user is looking at the change. */
  watched: boolean
  hasAgents: boolean
  /** Whether a timer is going to write the summary. */
  summaryWaits: boolean
}

/** "lines" writes the lines about files now, and leaves the summary to its timer. */
export type StoryPlan =
  { write: 'nothing' | 'now' | 'lines' } | { write: 'later'; delayMs: number; reason: StoryWaiting['reason'] }

export const isDone = ({ current, summarized }: Pick<StoryState, 'current' | 'summarized'>, summarize: boolean) =>
  current && (summarized || !summarize)

export function planStory(ask: StoryAsk, state: StoryState): StoryPlan {
  const { summarize = false, manual = false, delayMs = 0 } = ask
  if (!manual && (state.older || isDone(state, summarize))) return { write: 'nothing' }
  const gap = manual ? 0 : state.lastAuto + state.gapMs - state.now
  const wait = Math.max(delayMs, gap)
  const goesNow = wait <= 0 || state.watched
  // Don't replace a timer that writes the summary with one that doesn't.
  if (state.summaryWaits && !summarize) return { write: goesNow ? 'lines' : 'nothing' }
  if (goesNow) return { write: 'now' }
  return { write: 'later', delayMs: wait, reason: gap > delayMs ? 'gap' : state.hasAgents ? 'agent' : 'quiet' }
}

/** Keeps the readable texts after an error, and marks them as stale. */
export function keptOnError(previous: Story | undefined, model: string, error: string): Story {
  const files = (previous?.files ?? []).map(({ pending: _, ...file }) => file)
  if (!previous?.summary && !files.some(({ change }) => change)) {
    return { ...previous, files, model, state: 'error', error }
  }
  return {
    ...previous,
    files: files.map((file) => (file.change ? { ...file, stale: true } : file)),
    model,
    state: 'ready',
    error,
    ...(previous?.summary && { summaryStale: true }),
  }
}
