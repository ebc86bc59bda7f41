import type { StoryWaiting } from '../../common/records/ai.ts'
import type { AnalysisEvent, EngineEvents } from '../../common/records/engine-events.ts'
import type { Story, StoryReply } from '../../common/records/story.ts'
import type { WorkItem } from '../../common/records/work.ts'
import type { UsageEvents } from '../account/usage/usage-events.ts'
import type { WorktreeSession } from '../work/change/worktree-session.ts'
import type { WorkTracker } from '../work/work-tracker.ts'
import { type ChangeOptions, writerOf } from './change-options.ts'
import { storyError } from './models/answer.ts'
import { type ModelSettings, storySettings } from './models/model-settings.ts'
import { writeStory } from './story/story.ts'
import { isDone, keptOnError, planStory, STORY_DELAYS, type StoryAsk, type StoryDelays } from './story-schedule.ts'

const WRITES_AT_ONCE = 2
const AFTER_STEP_MS = 15_000
/** An analysis so soon after an agent's last step is that of its last edits. */
const LAST_EDITS_MS = 60_000
const AFTER_LAST_EDITS_MS = 5000

/** A change's story as it was written last, also when the change has gone on since. */
interface StoryEntry {
  /** What it was written for; '' when something of it is still to be written. */
  key: string
  summarized: boolean
  story: Story
  /** The analysis that there was when this was set. */
  analysis: string | undefined
  /** The name of the change that it tells of: the folder may have another one next. */
  change: string
}

/** What of a story is to be written. */
interface Asked {
  summarize: boolean
  force: boolean
  /** Also where a model has answered the same words before. */
  anew: boolean
}

interface StoryTimer extends StoryWaiting {
  timer: NodeJS.Timeout
  summarize: boolean
}

/** The changes' stories, and when each is written. Changes go by their ids. */
export interface Stories {
  /** Has the story of every listed change written when its time has come: there may be somebody else to write them now. */
  queueStories(): void
  /** An agent has finished a step on a change, whose story is written a moment later. */
  stepEnded(id: string): void
  /** There is a new analysis: its story is written when the change is quiet. */
  onAnalysis(event: AnalysisEvent): void
  /** A change's story for somebody who looks at it, which has it written; `retry` also when it failed or is there. */
  readStory(change: WorktreeSession, settings: ModelSettings, how: { retry: boolean; force: boolean }): StoryReply
  /** Whether a change's story is being written or waits for that, as members of its work item. */
  storyProgress(id: string): Pick<WorkItem, 'storyWaiting' | 'storyWriting'>
  /** There is new work in the change's folder. */
  forgetStory(id: string): void
  /** Ends what waits for its time. */
  endStories(): void
}

export interface StoryNeeds {
  tracker: WorkTracker
  usage: Pick<UsageEvents, 'capture'>
  /** Whether any page is open. */
  hasPages(): boolean
  send(name: 'story', data: EngineEvents['story']): void
}

export function createStories(
  { tracker, usage, hasPages, send }: StoryNeeds,
  { writeOptions, endOutdated }: ChangeOptions,
  delays?: Partial<StoryDelays>,
): Stories {
  const { settleMs, quietMs, gapMs } = { ...STORY_DELAYS, ...delays }
  const stories = new Map<string, StoryEntry>()
  const queue = new Map<string, Asked>()
  /** Those whose story is being written. */
  const running = new Set<string>()
  const timers = new Map<string, StoryTimer>()
  const lastAuto = new Map<string, number>()
  /** When an agent last finished a step on each, in milliseconds. */
  const lastStep = new Map<string, number>()
  const listChanged = () => void tracker.emit('sessions')

  function stateOf(change: WorktreeSession, settings: ModelSettings) {
    const entry = stories.get(change.id)
    return { current: entry?.key === storyKey(change, settings), summarized: entry?.summarized === true }
  }

  /** Has a change's story written when its time has come. `look`: somebody opened it. */
  function queueStory(id: string, ask: StoryAsk & { look?: boolean } = {}): void {
    const settings = storySettings()
    const change = tracker.get(id)
    if (!settings || !change?.version) return
    const { summarize = false, manual = false, force = false, look = false } = ask
    const timer = timers.get(id)
    const plan = planStory(ask, {
      ...stateOf(change, settings),
      now: Date.now(),
      lastAuto: lastAuto.get(id) ?? 0,
      gapMs,
      older: tracker.older.has(id),
      // The last change looked at stays the focused one when the page is closed.
      watched: look || (tracker.focused === id && hasPages()),
      hasAgents: tracker.agentsIn(id).length > 0,
      summaryWaits: timer?.summarize === true,
    })
    if (plan.write === 'nothing') return
    if (manual) lastAuto.delete(id)
    if (plan.write === 'lines') {
      if (!queue.has(id)) queue.set(id, { summarize: false, force: false, anew: false })
      runStories()
      return
    }
    clearTimeout(timer?.timer)
    timers.delete(id)
    if (plan.write !== 'later') {
      enqueue(id, { summarize: summarize || force, force, anew: manual })
      return
    }
    const { delayMs, reason } = plan
    const fire = () => {
      timers.delete(id)
      lastAuto.set(id, Date.now())
      enqueue(id, { summarize, force: false, anew: false })
    }
    timers.set(id, { timer: setTimeout(fire, delayMs).unref(), summarize, until: Date.now() + delayMs, reason })
    listChanged()
  }

  function enqueue(id: string, asked: Asked): void {
    const { summarize, force, anew } = queue.get(id) ?? asked
    queue.set(id, {
      summarize: summarize || asked.summarize,
      force: force || asked.force,
      anew: anew || asked.anew,
    })
    runStories()
  }

  const nameOf = (id: string) => tracker.get(id)?.changeName

  function runStories(): void {
    while (running.size < WRITES_AT_ONCE) {
      const free = [...queue.keys()].filter((id) => !running.has(id))
      const id = free.find((each) => each === tracker.focused) ?? free[0]
      if (id === undefined) return
      const asked = queue.get(id)!
      queue.delete(id)
      const settings = storySettings()
      const change = tracker.get(id)
      if (!settings || !change?.version || (!asked.force && isDone(stateOf(change, settings), asked.summarize)))
        continue
      void runStory(change, settings, asked)
    }
  }

  async function runStory(tracked: WorktreeSession, settings: ModelSettings, { summarize, force, anew }: Asked) {
    const { id } = tracked
    // The session changes in place while the story is written.
    const analysis = tracked.written?.generatedAt
    const writtenFor = storyKey(tracked, settings)
    const written = writeOptions(tracked, { ...settings, anew })!
    const { change } = written
    const keep = (story: Story, isWhole: boolean) => {
      // Meanwhile somebody else may have been chosen to write, or the folder has another change.
      if (written.settings.signal?.aborted || nameOf(id) !== change) return
      stories.set(id, {
        story,
        key: isWhole ? writtenFor : '',
        // After a failure, what was to be written is still to be written.
        summarized: isWhole && !story.summaryStale && !story.error,
        analysis: tracker.get(id)?.written?.generatedAt,
        change,
      })
      send('story', { session: id })
    }
    const done = (story: Story) => keep(story, story.state !== 'error' && !story.files.some(({ failed }) => failed))

    running.add(id)
    listChanged()
    try {
      done(await writeStory({ ...written, summarize, force, onProgress: (story) => keep(story, false) }))
    } catch (error) {
      done(keptOnError(stories.get(id)?.story, settings.model, storyError(error)))
    }
    running.delete(id)
    listChanged()
    const now = tracker.get(id)
    if (now && now.written?.generatedAt !== analysis) queueStory(id, { delayMs: settleMs })
    runStories()
  }

  function onAnalysis(event: AnalysisEvent): void {
    const { session: id, version, reason } = event
    if (stories.has(id) && stories.get(id)?.change !== nameOf(id)) stories.delete(id)
    const change = tracker.get(id)
    if (!change) return
    const files = change.written?.summary.filesChanged ?? 0
    if (reason === 'new work detected') usage.capture('change analyzed', { files })
    if (Date.now() - (lastStep.get(id) ?? 0) < LAST_EDITS_MS) {
      queueStory(id, { summarize: true, delayMs: AFTER_LAST_EDITS_MS })
    } else if (tracker.agentsIn(id).length > 0) queueStory(id, { delayMs: settleMs })
    else queueStory(id, { summarize: true, delayMs: quietMs })
    console.log(`[quillmap] ${change.repoName}@${change.branch} v${version}: ${reason}`)
  }

  function readStory(
    change: WorktreeSession,
    settings: ModelSettings,
    { retry, force }: { retry: boolean; force: boolean },
  ): StoryReply {
    const { id, written } = change
    const before = stories.get(id)
    if (retry) {
      // Its story stays on the page meanwhile.
      if (before) stories.set(id, { ...before, key: '' })
      queueStory(id, { summarize: true, manual: true, force })
    }
    const entry = stories.get(id)
    const isRunning = running.has(id)
    const timer = timers.get(id)
    if (entry?.key === storyKey(change, settings)) {
      return { ...entry.story, ...(timer && !isRunning && { waiting: waitingOf(timer) }) }
    }
    const working = { ...(entry?.story ?? { files: [] }), state: 'working' as const, model: settings.model }
    if (isRunning || queue.has(id)) return working
    // A look doesn't try again what failed for this very version: the page looks whenever it hears of a failure.
    if (entry && !timer && entry.analysis === written?.generatedAt) {
      if (entry.story.error) return { ...entry.story, state: 'error' }
      if (entry.story.files.some(({ failed }) => failed)) return entry.story
    }
    tracker.focus(id)
    queueStory(id, { summarize: !entry?.story.summary, look: true })
    return working
  }

  return {
    queueStories() {
      endOutdated()
      for (const { id } of tracker.list()) queueStory(id)
      // Without anybody to write, there are no risks in it either.
      listChanged()
    },
    stepEnded(id) {
      lastStep.set(id, Date.now())
      queueStory(id, { summarize: true, delayMs: AFTER_STEP_MS })
    },
    onAnalysis,
    readStory,
    storyProgress(id) {
      if (running.has(id)) return { storyWriting: true }
      const timer = timers.get(id)
      return timer ? { storyWaiting: waitingOf(timer) } : {}
    },
    forgetStory: (id) => void stories.delete(id),
    endStories() {
      for (const { timer } of timers.values()) clearTimeout(timer)
    },
  }
}

/** What a story is written for: this version of the change, by these models. */
const storyKey = ({ written }: WorktreeSession, settings: ModelSettings) =>
  `${written?.generatedAt}|${writerOf(settings)}`

const waitingOf = ({ until, reason }: StoryTimer): StoryWaiting => ({ until, reason })
