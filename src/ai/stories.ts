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
/** An analysis this soon after an agent's last step is assumed to contain its last edits. */
const LAST_EDITS_MS = 60_000
const AFTER_LAST_EDITS_MS = 5000

/** The latest story of a change, which may have been edited since. */
interface StoryEntry {
  /** The `storyKey` that it was written for, or '' while a part is missing. */
  key: string
  summarized: boolean
  story: Story
  /** Time of the latest analysis when this was stored. */
  analysis: string | undefined
  /** The change's name. By now, the folder may contain another change. */
  change: string
}

interface Asked {
  summarize: boolean
  force: boolean
  /** Skips cached answers. */
  anew: boolean
}

interface StoryTimer extends StoryWaiting {
  timer: NodeJS.Timeout
  summarize: boolean
}

/** Writes the stories of changes, and decides when. Changes are identified by their ids. */
export interface Stories {
  /** Schedules the stories of all listed changes, for example after a change of the model settings. */
  queueStories(): void
  /** Called after an agent's step. The story is written soon after. */
  stepEnded(id: string): void
  /** Called after each analysis. The story is written once the change is quiet. */
  onAnalysis(event: AnalysisEvent): void
  /** Returns the story for a page that shows the change. Writes it if necessary, or again with `retry`. */
  readStory(change: WorktreeSession, settings: ModelSettings, how: { retry: boolean; force: boolean }): StoryReply
  /** Returns whether a story is scheduled or being written, for the change's work item. */
  storyProgress(id: string): Pick<WorkItem, 'storyWaiting' | 'storyWriting'>
  /** Called when the change's folder gets new work. */
  forgetStory(id: string): void
  /** Cancels scheduled stories. */
  endStories(): void
}

export interface StoryNeeds {
  tracker: WorkTracker
  usage: Pick<UsageEvents, 'capture'>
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
  /** Ids of the changes whose story is being written. */
  const running = new Set<string>()
  const timers = new Map<string, StoryTimer>()
  const lastAuto = new Map<string, number>()
  /** When an agent last finished a step, in milliseconds, by change id. */
  const lastStep = new Map<string, number>()
  const listChanged = () => void tracker.emit('sessions')

  function stateOf(change: WorktreeSession, settings: ModelSettings) {
    const entry = stories.get(change.id)
    return { current: entry?.key === storyKey(change, settings), summarized: entry?.summarized === true }
  }

  /** Schedules a change's story. `look` is set if the user has opened the change. */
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
      // The last opened change stays focused after the page is closed.
      watched: look || (tracker.focused === id && hasPages()),
      hasAgents: tracker.agents.in(id).length > 0,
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
    // `tracked` is updated while the story is written.
    const analysis = tracked.written?.generatedAt
    const writtenFor = storyKey(tracked, settings)
    const written = writeOptions(tracked, { ...settings, anew })!
    const { change } = written
    const keep = (story: Story, isWhole: boolean) => {
      // In the meantime, the user may have selected another model, or the folder may have another change.
      if (written.settings.signal?.aborted || nameOf(id) !== change) return
      stories.set(id, {
        story,
        key: isWhole ? writtenFor : '',
        // After an error, the summary still has to be written.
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
    } else if (tracker.agents.in(id).length > 0) queueStory(id, { delayMs: settleMs })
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
      // Keep the old story on the page in the meantime.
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
    // Don't retry automatically: the page reads the story after each failure, so this would never end.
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
      // Without a model, the list shows no risks either.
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

/** Identifies the version of the change and the models. */
const storyKey = ({ written }: WorktreeSession, settings: ModelSettings) =>
  `${written?.generatedAt}|${writerOf(settings)}`

const waitingOf = ({ until, reason }: StoryTimer): StoryWaiting => ({ until, reason })
