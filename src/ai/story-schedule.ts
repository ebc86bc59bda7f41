import type { StoryWaiting } from '../../common/records/ai.ts'
import type { Story } from '../../common/records/story.ts'

// When a change's story is written: plain values in, plain values out.

/** The waits before a story is written, in milliseconds. */
export interface StoryDelays {
  /** After an analysis while agents are attached, which may go on editing. */
  settleMs: number
  /** The same without an agent. */
  quietMs: number
  /** From one write that nobody asked for to the next. */
  gapMs: number
}

export const STORY_DELAYS: StoryDelays = { settleMs: 90_000, quietMs: 60_000, gapMs: 120_000 }

export interface StoryAsk {
  /** The summary too, not only the files' lines. */
  summarize?: boolean
  delayMs?: number
  /** A person asked for it, on the page. */
  manual?: boolean
  /** Writes everything anew. */
  force?: boolean
}

export interface StoryState {
  now: number
  /** When the change's last timer went off; 0 when none did. */
  lastAuto: number
  gapMs: number
  /** Its story is that of this version, by this model; and whether its summary is, too. */
  current: boolean
  summarized: boolean
  /** Older work is written only when a person asks. */
  older: boolean
  /** Somebody looks at it. */
  watched: boolean
  hasAgents: boolean
  /** Whether a timer waits that will write the summary. */
  summaryWaits: boolean
}

/** "lines" writes the files' lines now, and leaves the summary to the timer that waits for it. */
export type StoryPlan =
  { write: 'nothing' | 'now' | 'lines' } | { write: 'later'; delayMs: number; reason: StoryWaiting['reason'] }

/** Whether the story is written as asked. */
export const isDone = ({ current, summarized }: Pick<StoryState, 'current' | 'summarized'>, summarize: boolean) =>
  current && (summarized || !summarize)

export function planStory(ask: StoryAsk, state: StoryState): StoryPlan {
  const { summarize = false, manual = false, delayMs = 0 } = ask
  if (!manual && (state.older || isDone(state, summarize))) return { write: 'nothing' }
  const gap = manual ? 0 : state.lastAuto + state.gapMs - state.now
  const wait = Math.max(delayMs, gap)
  const goesNow = wait <= 0 || state.watched
  // What waits with a summary is never replaced by less.
  if (state.summaryWaits && !summarize) return { write: goesNow ? 'lines' : 'nothing' }
  if (goesNow) return { write: 'now' }
  return { write: 'later', delayMs: wait, reason: gap > delayMs ? 'gap' : state.hasAgents ? 'agent' : 'quiet' }
}

/** The story after a failed write: the last one that can be read stays, marked as an earlier one. */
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
